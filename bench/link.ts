import type { Figure } from "./figure.ts";
import { withLab } from "./labPage.ts";
import { linked, type Phone, visits } from "./phone.ts";

const bitsPerSecond = 1_600_000;
const phone: Phone = {
  slowness: 4,
  network: { bytesPerSecond: bitsPerSecond / 8, latencyMs: 150 },
};

/** How soon a lesson that a teacher sent as a link can be started over a slow connection. */
export const figures = () =>
  withLab(async (browser, address) => {
    const result: Figure[] = [];
    for (const lesson of linked) {
      const visit = await visits(browser, `${address}?lang=en&lesson=${lesson}`, phone);
      const bytes = visit("bytes");
      const wire = (1000 * 8 * bytes) / bitsPerSecond;
      result.push(
        { name: `${lesson} can be started`, value: visit("shown"), unit: "ms" },
        { name: "  requests until then", value: visit("requests"), unit: "" },
        { name: "  bytes until then", value: bytes / 1000, unit: "kB" },
        { name: "  the wire's own time for them", value: wire, unit: "ms" },
      );
    }
    return result;
  });
