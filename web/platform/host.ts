import { encodeUtf8 } from "../../core/src/protocol/bytes.ts";
import type { NativeProjectBridge } from "./deviceStore.ts";
import { toBase64 } from "./project.ts";

interface SavedFile {
  /** Base64. */
  data: string;
  name: string;
  type: string;
}

/** What the applications that carry the pages put into their global scope. */
interface HostScope {
  /** The desktop host. */
  readonly VornNative?: {
    readonly store?: NativeProjectBridge;
    saveFile(file: SavedFile): Promise<unknown>;
  };
  /** The phone shell, which may also be present where it doesn't run as an application. */
  readonly VornShell?: {
    isNativePlatform(): boolean;
    readonly plugins?: readonly { readonly name: string }[];
    callPlugin(plugin: string, method: string, argument: object): Promise<unknown>;
  };
}

/** How long a browser may take to read a download; it doesn't tell when it has. */
const downloadMs = 10000;

/** Whether the page runs inside a device's own application. */
export function isNativeApp(scope: object = globalThis): boolean {
  const { VornNative, VornShell } = scope as HostScope;
  return VornNative !== undefined || VornShell?.isNativePlatform() === true;
}

/** The device's own store for saved work, where there is one. */
export function nativeProjectBridge(scope: object = globalThis): NativeProjectBridge | undefined {
  const { VornNative, VornShell: shell } = scope as HostScope;
  if (VornNative?.store) return VornNative.store;
  if (!shell?.isNativePlatform() || typeof shell.callPlugin !== "function") return undefined;
  if (!shell.plugins?.some(plugin => plugin.name === "ProjectStore")) return undefined;
  const call = (method: string) => (argument: object) =>
    shell.callPlugin("ProjectStore", method, argument);
  // the plugin's answers are the store's
  return { save: call("save"), load: call("load") } as NativeProjectBridge;
}

/** Hands a file to the user: through the device's application, or as a download. */
export async function saveUserFile(
  content: string | Uint8Array,
  name: string,
  type: string,
): Promise<void> {
  const bytes = typeof content === "string" ? encodeUtf8(content) : content.slice();
  const { VornNative, VornShell } = globalThis as HostScope;
  if (VornNative) {
    await VornNative.saveFile({ data: toBase64(bytes), name, type });
  } else if (VornShell?.isNativePlatform()) {
    await VornShell.callPlugin("LocalFiles", "save", { data: toBase64(bytes), name, type });
  } else {
    const link = document.createElement("a");
    link.href = URL.createObjectURL(new Blob([bytes], { type }));
    link.download = name;
    link.hidden = true;
    document.body.append(link);
    link.click();
    link.remove();
    setTimeout(() => URL.revokeObjectURL(link.href), downloadMs);
  }
}
