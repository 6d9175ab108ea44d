import { isNativeApp } from "./host.ts";

const noticeKey = "vorn-native-offline-v1";

const noticeTexts = {
  en: {
    heading: "Ready to use offline",
    text: "All 120 educational lessons, 12 engineering directions, Classroom Mode and Redorav Ovoded are included. No download is needed. Projects and drafts stay on this device. Export backups before uninstalling. No accounts, ads, analytics or personal data transmission. External links are disabled.",
    close: "Get started",
  },
  ru: {
    heading: "Готово к работе без интернета",
    text: "В приложении уже есть все 120 учебных уроков, 12 инженерных направлений, режим класса и Redorav Ovoded. Скачивание не требуется. Проекты и черновики сохраняются на этом устройстве. Экспортируйте резервные копии перед удалением приложения. Нет аккаунтов, рекламы, аналитики или передачи личных данных. Внешние ссылки отключены.",
    close: "Начать",
  },
};

/**
 * Adapts a page to a native application: its file chooser offers every file, external links don't
 * open, and the first visit begins with a notice. Does nothing in a browser.
 */
export function prepareNativeShell(): void {
  if (!isNativeApp() || window.parent !== window) return;
  // native file choosers don't know our file extensions and would offer no files
  for (const input of document.querySelectorAll<HTMLInputElement>("input[type=file]")) {
    input.accept = "";
  }
  document.addEventListener("click", keepWithinPages, { capture: true });
  if (!noticeSeen()) showNotice();
}

function keepWithinPages(event: Event): void {
  if (!(event.target instanceof Element)) return;
  const link = event.target.closest<HTMLAnchorElement>("a[href]");
  if (link && link.origin !== location.origin) event.preventDefault();
}

function showNotice(): void {
  const lang = (document.documentElement.lang || navigator.language).startsWith("ru") ? "ru" : "en";
  const texts = noticeTexts[lang];
  const dialog = document.createElement("dialog");
  dialog.lang = lang;
  dialog.dir = "ltr";
  dialog.className = "shell-notice";
  dialog.setAttribute("aria-labelledby", "shellNoticeTitle");
  const heading = document.createElement("h2");
  heading.id = "shellNoticeTitle";
  heading.textContent = texts.heading;
  const text = document.createElement("p");
  text.textContent = texts.text;
  const close = document.createElement("button");
  close.type = "button";
  close.className = "btn primary";
  close.textContent = texts.close;
  close.addEventListener("click", () => {
    rememberNotice();
    dialog.close();
    dialog.remove();
  });
  dialog.append(heading, text, close);
  document.body.append(dialog);
  dialog.showModal();
}

// Without storage the notice appears again at the next start.

function noticeSeen(): boolean {
  try {
    return Boolean(localStorage.getItem(noticeKey));
  } catch {
    return false;
  }
}

function rememberNotice(): void {
  try {
    localStorage.setItem(noticeKey, "1");
  } catch {}
}
