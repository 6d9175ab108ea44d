import { isReady } from "./previewMessages.ts";

/** A page shown inside this one, in a box that takes the size of a chosen screen. */
export class PreviewFrame {
  /**
   * The box's `data-device` names the screen; the page's styles give each its size. `answer` is
   * called each time the framed page is ready for something to show.
   */
  constructor(
    readonly frame: HTMLIFrameElement,
    private readonly box: HTMLElement,
    devices: HTMLSelectElement,
    answer: () => unknown,
  ) {
    const choose = () => {
      this.box.dataset.device = devices.value || "phone";
    };
    devices.addEventListener("change", choose);
    choose();
    window.addEventListener("message", event => {
      if (isReady(this.frame, event)) answer();
    });
  }

  /** Shows the box and loads the page anew, also when it is the same page. */
  load(address: string): void {
    this.box.hidden = false;
    this.show(new URL(address, location.href).href);
  }

  /** Hides the box and ends the framed page. */
  close(): void {
    this.box.hidden = true;
    this.show("about:blank");
  }

  /** The browser's Back leads out of this page, not through all that the frame has shown. */
  private show(address: string): void {
    this.frame.contentWindow?.location.replace(address);
  }
}
