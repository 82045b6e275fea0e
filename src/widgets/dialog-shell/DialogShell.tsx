import { editsText } from "@app/model/shortcuts/shortcutKeys";
import { closeWithDrawing } from "@app/state/drawing/front";
import { noteUnfinished } from "@app/state/unfinishedWork";
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
} from "react";
import { BarButton } from "../bar-controls/BarButton";
import { classNames } from "../classNames";
import { useEscape } from "../popup/escape";
import { leaveFieldOf } from "../popup/useDismiss";
import { useFocusReturn } from "../popup/useFocusReturn";
import { announceLive } from "../view-aids/announceLive";
import { focusAgain, isFocusByKey } from "../view-aids/dialogFocus";
import { CONTROL, controlNear, rowOf } from "../view-aids/rowFocus";
import { AskedFor } from "./askedFor";

interface DialogShellProps {
  readonly title: string;
  /** Escape, a press beside the dialog and its cross ask for this. */
  readonly onClose: () => void;
  readonly closeLabel?: string;
  readonly children: ReactNode;
  /** What is going on at the left, then the buttons, the main one last. */
  readonly footer?: ReactNode;
  /** For page pictures and tables. */
  readonly wide?: boolean;
  /** What it shows first is still being read: it is seen together with that, unless that takes long. */
  readonly isReading?: boolean;
  /** While something goes on that a stray press must not hide. What was typed for a button holds it, too. */
  readonly holdsBackdrop?: boolean;
  /** Screen readers say its text, too, before the button that has the focus. */
  readonly isQuestion?: boolean;
  /** It is about files, or the application: it stays when the person goes to another drawing. Questions stay, too. */
  readonly outlivesDrawing?: boolean;
}

/** What gets the focus: the first field or the main button, or else any button but the cross. A foot's fields come last. */
const FIRST_CONTROLS = [
  ":is(.body :is(input, select, textarea), .btn.primary):not(:disabled, [hidden])",
  ":is(.body, footer) button:not(:disabled)",
];

const MAIN_BUTTON = ".btn.primary";

/** The frame of every dialog. Whatever lies behind it can't be reached while it is open. */
export function DialogShell({
  title,
  onClose,
  closeLabel = "Close",
  children,
  footer,
  wide,
  isReading,
  holdsBackdrop,
  isQuestion,
  outlivesDrawing = isQuestion,
}: DialogShellProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();
  const textId = useId();
  useFocusReturn(dialog);
  useEscape(true, onClose);
  const closeOnChange = useEffectEvent(onClose);
  const asked = useContext(AskedFor);
  useEffect(() => {
    const { seen } = asked;
    return outlivesDrawing ? undefined : closeWithDrawing(() => closeOnChange(), seen);
  }, [outlivesDrawing, asked]);
  useLayoutEffect(() => {
    const element = dialog.current!;
    element.showModal();
    if (!asksForFields(element)) element.setAttribute("aria-describedby", textId);
    firstControl(element)?.focus();
    const stopKeeping = keepReachable(element);
    return () => {
      stopKeeping();
      element.close();
    };
  }, [textId]);
  useEffect(() => {
    const element = dialog.current!;
    // Other ways than the Escape key by which a browser closes dialogs. Only the owner may take it off the page.
    const onCancel = (event: Event) => {
      if (event.target !== element) return;
      event.preventDefault();
      onClose();
    };
    element.addEventListener("cancel", onCancel);
    return () => element.removeEventListener("cancel", onCancel);
  }, [onClose]);

  const typedIn = useRef<HTMLInputElement>(null);
  /** Whoever closes the window is asked about what was typed for a button. */
  const endWait = useRef<() => void>(null);
  const endWaiting = () => {
    endWait.current?.();
    endWait.current = null;
  };
  useEffect(
    () => () => {
      endWait.current?.();
    },
    [],
  );
  const closeFromBackdrop = (event: MouseEvent<HTMLDialogElement>) => {
    const isOpening = event.detail > 1; // the second half of the double click that opened it
    if (holdsBackdrop || isOpening || event.target !== event.currentTarget || !isBeside(event)) return;
    if (typedIn.current && awaitsButton(typedIn.current, event.currentTarget)) return;
    event.preventDefault(); // the focus goes back to where it was, and not to what lies behind
    leaveFieldOf(event.currentTarget);
    onClose();
  };
  return (
    <dialog
      ref={dialog}
      className={classNames("dialog", wide && "wide")}
      data-reading={isReading || undefined}
      data-outlives-drawing={outlivesDrawing || undefined}
      aria-modal="true"
      tabIndex={-1}
      aria-labelledby={titleId}
      aria-describedby={isQuestion ? textId : undefined}
      onMouseDown={closeFromBackdrop}
      onKeyDown={pressMainButton}
      onInput={({ target, currentTarget }) => {
        currentTarget.dataset.begun = "";
        if (!editsText(target)) return;
        typedIn.current = target as HTMLInputElement;
        if (awaitsButton(typedIn.current, currentTarget))
          endWait.current ??= noteUnfinished(`What you typed in "${title}" is not applied yet.`);
      }}
      onSubmit={endWaiting}
      onClick={({ target }) => (target as Element).closest(MAIN_BUTTON) && endWaiting()}
    >
      <header>
        <h2 id={titleId}>{title}</h2>
        <BarButton icon="close" label={closeLabel} onClick={onClose} />
      </header>
      <div id={textId} className="body">
        {children}
      </div>
      {footer && <footer>{footer}</footer>}
    </dialog>
  );
}

/** Else all that it has to say is its text, which screen readers would pass over on the way to the button. */
function asksForFields(dialog: HTMLDialogElement): boolean {
  const body = dialog.querySelector(":scope > .body")!;
  return body.querySelector(`${CONTROL}, [role='status']`) !== null || body.scrollHeight > body.clientHeight;
}

function firstControl(dialog: HTMLDialogElement): HTMLElement | null {
  const found = FIRST_CONTROLS.map((control) => dialog.querySelector<HTMLElement>(control));
  return found.find((control) => control !== null) ?? null;
}

/** While what it holds changes, the focus stays inside, and the keyboard can scroll texts that hold no control. */
function keepReachable(dialog: HTMLDialogElement): () => void {
  const body = dialog.querySelector<HTMLElement>(":scope > .body")!;
  let focused = document.activeElement;
  let row = rowOf(focused);
  /** Switched off while it had the focus, as buttons are during their work. */
  let switchedOff: HTMLElement | null = null;
  const onFocus = ({ target }: FocusEvent) => {
    focused = target as Element;
    row = rowOf(focused);
    if (focused !== dialog) switchedOff = null;
  };
  /** Who works with the pointer sees nothing of it: the dialog doesn't scroll, and no tablet brings up its keyboard. */
  const passFocus = (control: HTMLElement | null) => {
    const isByKey = isFocusByKey();
    const next = control && (isByKey || !editsText(control)) ? control : dialog;
    focusAgain(next, { preventScroll: next === dialog || !isByKey });
  };
  /** To what came in the place of a control that has gone. */
  const goOn = () => {
    switchedOff = null;
    passFocus((row && controlNear(row)) ?? firstControl(dialog));
    // What came of the work.
    // biome-ignore lint/performance/useDomNodeTextContent: it keeps the cells of tables apart
    if (!body.querySelector(CONTROL)) announceLive(body.innerText);
  };
  const look = () => {
    const { activeElement } = document;
    const isOff = focused?.matches(":disabled") === true;
    const isLost = activeElement === document.body || activeElement === focused;
    if (isLost && !focused?.isConnected) goOn();
    else if (isLost && isOff) {
      switchedOff = focused as HTMLElement;
      passFocus(row && controlNear(row));
    } else if (activeElement === dialog && switchedOff) {
      if (!switchedOff.isConnected) goOn();
      else if (!switchedOff.matches(":disabled")) focusAgain(switchedOff);
    }
    const isText = body.scrollHeight > body.clientHeight && !body.querySelector(CONTROL);
    if (isText) body.tabIndex = 0;
    else body.removeAttribute("tabindex");
  };
  const changes = new MutationObserver(look);
  changes.observe(dialog, { childList: true, subtree: true, attributes: true, attributeFilter: ["disabled"] });
  dialog.addEventListener("focusin", onFocus);
  look();
  return () => {
    changes.disconnect();
    dialog.removeEventListener("focusin", onFocus);
  };
}

/** What was typed for the main button, or for that of its own form, would be lost by a stray press. */
function awaitsButton(field: HTMLInputElement, dialog: HTMLDialogElement): boolean {
  const isInForm = field.isConnected && field.value !== "" && field.form?.querySelector("[type=submit]");
  return Boolean(isInForm || dialog.querySelector(`:scope > footer ${MAIN_BUTTON}`));
}

/** What opens over a dialog: Enter there is about that alone. */
const OVER_DIALOG = "dialog, [role='dialog'], [popover]";

/** Fields of a form see to it themselves. */
function pressMainButton(event: KeyboardEvent<HTMLDialogElement>): void {
  const { key, target, currentTarget: dialog } = event;
  if (key !== "Enter" || event.repeat || event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (!(target instanceof HTMLInputElement) || !editsText(target) || target.form) return;
  if (target.closest(OVER_DIALOG) !== dialog) return;
  // What the field itself does with the key is known by then, and nothing more is typed yet.
  queueMicrotask(() => dialog.querySelector<HTMLElement>(":scope > footer [data-takes-enter]")?.click());
}

/** The backdrop has no element of its own: presses on it are the dialog's, outside its box. */
function isBeside({ currentTarget, clientX, clientY }: MouseEvent): boolean {
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect();
  return clientX < left || clientX > right || clientY < top || clientY > bottom;
}
