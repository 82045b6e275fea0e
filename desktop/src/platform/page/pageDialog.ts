// Runs in the page: the dialog that the host shows where the system has no program for native ones.

export interface PageDialog {
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton: number;
  cancelButton: number;
  /** Asks for a line of text, which begins with this value. */
  field?: string;
}

/**
 * `button` is an index into the dialog's `buttons`. `text` is what the field holds, whichever
 * button closed the dialog, and empty when no field was asked for.
 */
export interface PageDialogAnswer {
  button: number;
  text: string;
}

const STYLE = `
  dialog { font: 14px/1.45 system-ui, sans-serif; max-width: 34rem; min-width: 20rem; padding: 20px; border-radius: 8px;
    border: 1px solid GrayText; background: Canvas; color: CanvasText; color-scheme: light dark }
  h1 { font-size: 13px; margin: 0 0 12px; color: GrayText }
  p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere }
  input { width: 100%; box-sizing: border-box; font: inherit; padding: 6px 8px }
  form { display: flex; flex-wrap: wrap; gap: 8px; justify-content: end; margin-top: 16px }
  button { font: inherit; padding: 6px 14px }`;

export function showPageDialog(dialog: PageDialog): Promise<PageDialogAnswer> {
  const host = document.createElement("quorvel-dialog");
  const root = host.attachShadow({ mode: "closed" });
  const frame = make("dialog", "");
  const form = make("form", "");
  // Submitting then closes the dialog and puts the pressed button's value into returnValue; no
  // request is sent.
  form.method = "dialog";
  // Made in any case, as its value is read at the end, but attached only when asked for.
  const field = make("input", "");
  if (dialog.field !== undefined) {
    field.value = dialog.field;
    field.autofocus = true;
    form.append(field);
  }
  form.append(
    ...dialog.buttons.map((label, index) => {
      const button = make("button", label);
      button.value = String(index);
      button.autofocus = dialog.field === undefined && index === dialog.defaultButton;
      return button;
    }),
  );
  frame.append(make("h1", dialog.title), make("p", dialog.message), make("p", dialog.detail ?? ""), form);
  root.append(make("style", STYLE), frame);
  document.documentElement.append(host);
  // showModal() throws for an element outside the document, so the host element is attached first.
  frame.showModal();
  return new Promise((resolve) => {
    frame.addEventListener("close", () => {
      host.remove();
      // Escape presses no button and leaves returnValue empty. That is tested first because
      // Number("") is 0, which would name the first button. The third button leaves "2" and gives
      // 2.
      const button = frame.returnValue === "" ? dialog.cancelButton : Number(frame.returnValue);
      resolve({ button, text: field.value });
    });
  });
}

function make<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, text: string): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  // Set as text, so markup in a message is shown as written.
  element.textContent = text;
  return element;
}
