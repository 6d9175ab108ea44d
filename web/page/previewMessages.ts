import type { InterfaceLocale } from "../i18n/localeTables.ts";
import { maxFileBytes } from "./catalog.ts";

// The messages between a page and a page framed inside it. Both are of one origin, and each side
// takes messages only from the other's window.

const readyType = "vornalis-preview-ready";
const lessonType = "vornalis-preview";
export const textsType = "vornalis-preview-catalog";

const maxTranslationLength = 1_048_576;
const maxNameLength = 120;

/** A lesson to show, with a translation of it where one is being written. */
export interface PreviewLesson {
  name: string;
  bytes: Uint8Array;
  translation?: string;
}

/** Whether the message was sent by this window, from a page of the same origin. */
export function isFrom(sender: Window | null, event: MessageEvent): boolean {
  return sender !== null && event.source === sender && event.origin === location.origin;
}

/** The message's record, empty for anything else that was sent. */
export function recordOf(event: MessageEvent): Readonly<Record<string, unknown>> {
  return (event.data ?? {}) as Record<string, unknown>;
}

/** A framed page tells the framing one that it can be given something to show. */
export function announceReady(): void {
  window.parent.postMessage({ type: readyType }, location.origin);
}

/** Whether the frame's page says that it is ready. */
export function isReady(frame: HTMLIFrameElement, event: MessageEvent): boolean {
  return isFrom(frame.contentWindow, event) && recordOf(event).type === readyType;
}

/** Gives the framed Lab a lesson. The sender keeps its own bytes. */
export function sendLesson(frame: HTMLIFrameElement, lesson: PreviewLesson): void {
  // the buffer is handed over, so it is a copy, and holds nothing but the file
  const bytes = lesson.bytes.slice().buffer;
  const message = { type: lessonType, ...lesson, bytes };
  frame.contentWindow?.postMessage(message, location.origin, [bytes]);
}

/** Gives the framed page interface texts that are being written. */
export function sendTexts(frame: HTMLIFrameElement, catalog: Partial<InterfaceLocale>): void {
  frame.contentWindow?.postMessage({ type: textsType, catalog }, location.origin);
}

/** Reads a lesson that the framing page sent; undefined if the message holds none within the limits. */
export function sentLesson(event: MessageEvent): PreviewLesson | undefined {
  const { type, bytes, name = "preview", translation } = recordOf(event);
  if (type !== lessonType || !(bytes instanceof ArrayBuffer)) return undefined;
  if (bytes.byteLength > maxFileBytes) return undefined;
  const kept = typeof translation === "string" && translation.length <= maxTranslationLength;
  return {
    name: String(name).slice(0, maxNameLength),
    bytes: new Uint8Array(bytes),
    ...(kept && { translation }),
  };
}
