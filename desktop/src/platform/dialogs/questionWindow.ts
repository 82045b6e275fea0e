import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { BrowserProcess } from "../browser/browserProcess";
import { attachFirstPage } from "../browser/firstPage";
import { lonelyWindowSwitches } from "../browser/launchOptions";

export interface WindowQuestion {
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton: number;
  cancelButton: number;
  /** Asks for a line of text, which begins with this value. */
  field?: string;
  /** Takes the window away, which cancels. */
  until?: AbortSignal;
}

export interface QuestionAnswer {
  button: number;
  text: string;
}

/** Null when no window could be shown. */
export type AskInWindow = (question: WindowQuestion) => Promise<QuestionAnswer | null>;

const LOOK_EVERY_MS = 50;

const SIZE = { width: 560, height: 260 };

const STYLE = `
  body { font: 14px/1.45 system-ui, sans-serif; margin: 20px; color-scheme: light dark }
  p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere }
  input { width: 100%; box-sizing: border-box; font: inherit; padding: 6px 8px }
  div { display: flex; flex-wrap: wrap; gap: 8px; justify-content: end; margin-top: 16px }
  button { font: inherit; padding: 6px 14px }`;

/** Gives the person's answer as [button, text]; Escape cancels. */
const WAIT_FOR_ANSWER = `new Promise((resolve) => {
  const form = document.forms[0];
  const answer = (button) => resolve([Number(button), form.elements.field?.value ?? ""]);
  form.addEventListener("submit", (event) => { event.preventDefault(); answer(event.submitter.value) });
  addEventListener("keydown", ({ key }) => key === "Escape" && answer(form.dataset.cancel));
})`;

/**
 * Asks in a browser window of its own, with a profile of its own. The application's page can neither see nor answer it:
 * what is typed there was typed by the person.
 */
export async function askInWindow(program: string, question: WindowQuestion): Promise<QuestionAnswer | null> {
  const profile = await mkdtemp(join(tmpdir(), "quorvel-question-"));
  const browser = new BrowserProcess(program, lonelyWindowSwitches(profile, questionPage(question), SIZE));
  const cancelled = { button: question.cancelButton, text: "" };
  question.until?.addEventListener("abort", () => browser.kill());
  try {
    const { sessionId } = await attachFirstPage(browser);
    const evaluate = async (expression: string) => {
      const params = { expression, awaitPromise: true, returnByValue: true };
      return (await browser.send<{ result: { value?: unknown } }>("Runtime.evaluate", params, sessionId)).result.value;
    };
    const answer = async () => {
      // The window is empty at first, and what is asked of it meanwhile fails.
      while (!(await evaluate("document.forms.length > 0").catch(() => false))) await wait(LOOK_EVERY_MS);
      const [button, text] = (await evaluate(WAIT_FOR_ANSWER)) as [number, string];
      return { button, text };
    };
    // Whoever closes the window cancels.
    return await Promise.race([answer().catch(() => cancelled), browser.ended.then(() => cancelled)]);
  } catch {
    return null; // the browser could not be started
  } finally {
    browser.send("Browser.close").catch(() => {}); // it may have ended already
    await browser.ended;
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

function questionPage({
  title,
  message,
  detail = "",
  buttons,
  defaultButton,
  cancelButton,
  field,
}: WindowQuestion): string {
  // The first button of a form answers the Enter key.
  const order = [...buttons.keys()].sort((a, b) => Number(b === defaultButton) - Number(a === defaultButton));
  const focus = field === undefined ? " autofocus" : "";
  const shown = order.map(
    (index) =>
      `<button value="${index}" style="order:${index}"${index === defaultButton ? focus : ""}>${escapeHtml(buttons[index]!)}</button>`,
  );
  const input = field === undefined ? "" : `<input name="field" autofocus value="${escapeHtml(field)}">`;
  const html = `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${STYLE}</style>
    <form data-cancel="${cancelButton}"><p>${escapeHtml(message)}</p><p>${escapeHtml(detail)}</p>${input}
    <div>${shown.join("")}</div></form>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`);
}
