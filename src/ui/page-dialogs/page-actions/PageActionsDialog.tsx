/*
 * Edits what a page does when it is shown and when it is left. The stored actions are read
 * asynchronously and turned into two editable choices; saving compares these with what was stored
 * and writes the difference into the document. Throughout, an undefined action means unread or
 * unchanged, and null means that there is none, so the two must not be merged. The form is locked
 * until the reading has finished.
 */
import "./pageActions.css";
import { changeDrawing } from "@app/commands/pages/command-frame/changeDrawing";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  MAX_URI_LENGTH,
  type PageAction,
  type PageActionEdit,
} from "@quorvel/editing/pages/navigation/pageActionRules";
import { useEffect, useRef, useState } from "react";
import { type ActionChoice, actionFromChoice, choiceOf } from "./actionChoices";
import { closePageActions } from "./pageActionsState";
import { type ReadActions, readPageActionsCached } from "./readingActions";

const [SHOWN, LEFT] = ["When shown", "When left"];

/** What a page does when it is shown and when it is left. */
export function PageActionsDialog({ page }: { readonly page: PageNumber }) {
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [read, setRead] = useState<ReadActions | null>(null);
  // "Nothing" is only a placeholder here until the actions are read, which is why Save is disabled
  // before then.
  const [open, setOpen] = useState<ActionChoice>(choiceOf(null));
  const [close, setClose] = useState<ActionChoice>(choiceOf(null));
  const [message, setMessage] = useState<string | null>(null);
  const groups = useRef<HTMLDivElement>(null);
  // The list is indexed from 0 and the page counts from 1, so page 1 is entry 0.
  const stored = read?.[page - 1];
  useEffect(() => {
    // The reading can't be cancelled, so this flag keeps a late answer from setting state after
    // the dialog has closed or moved to another page.
    let isClosed = false;
    void readPageActionsCached().then((actions) => {
      if (isClosed) return;
      setRead(actions);
      // A missing entry gives undefined, which choiceOf turns into "keep", so saving leaves an
      // unread action alone.
      setOpen(choiceOf(actions[page - 1]?.open));
      setClose(choiceOf(actions[page - 1]?.close));
    });
    return () => {
      isClosed = true;
    };
  }, [page]);
  const isRead = read !== null;
  // Focus has to wait for the reading, because the choices are disabled until then and a disabled
  // control can't take it. It goes to the first select, the one for when the page is shown.
  useEffect(() => {
    if (isRead) groups.current?.querySelector("select")?.focus();
  }, [isRead]);

  const save = async () => {
    // Gives either an action or a message. The stored action is passed along so that an untouched
    // choice comes back as undefined and isn't rewritten.
    const shown = actionFromChoice(open, stored?.open, pageCount);
    const left = actionFromChoice(close, stored?.close, pageCount);
    // Both choices are checked before anything is written, so one bad entry keeps the other from
    // being saved alone. Only the first problem is shown.
    if ("message" in shown) return setMessage(`${SHOWN}: ${shown.message}`);
    if ("message" in left) return setMessage(`${LEFT}: ${left.message}`);
    setMessage(null);
    // The edit counts pages from 0. The dialog stays open with its entries if the change wasn't
    // made.
    if (await savePageActions({ page: page - 1, open: shown.action, close: left.action })) closePageActions();
  };
  const group = { isReading: !isRead, pageCount };
  return (
    <DialogShell
      title={`Page ${page} actions`}
      onClose={closePageActions}
      footer={
        <DialogButtons onCancel={closePageActions} busy={isBusy} disabled={!isRead} onClick={() => void save()}>
          Save
        </DialogButtons>
      }
    >
      <div ref={groups} className="page-actions">
        <ActionGroup {...group} name={SHOWN} stored={stored?.open} value={open} onChange={setOpen} />
        <ActionGroup {...group} name={LEFT} stored={stored?.close} value={close} onChange={setClose} />
      </div>
      <p className="quiet">Only a go-to and an http or https link. A link asks before it opens.</p>
      {message && <Notice tone="error" text={message} />}
    </DialogShell>
  );
}

interface ActionGroupProps {
  readonly name: string;
  readonly isReading: boolean;
  readonly pageCount: number;
  /** Undefined when it could not be read. */
  readonly stored: PageAction | null | undefined;
  readonly value: ActionChoice;
  readonly onChange: (value: ActionChoice) => void;
}

/**
 * Changes are spread over the whole value, so a typed page or link survives switching to another
 * kind and back. The "keep" entry is offered only for an action that couldn't be read or is of an
 * unsupported kind; for others, leaving the fields as they were has the same effect.
 */
function ActionGroup({ name, isReading, pageCount, stored, value, onChange }: ActionGroupProps) {
  // While the reading is still going on, undefined means only "not yet", so it must not be shown
  // as a failure.
  const isUnread = !isReading && stored === undefined;
  const isOther = stored?.kind === "unsupported";
  const kept = isUnread ? "Could not be read" : "Another kind (kept)";
  return (
    <div className="page-action">
      <Field
        label={name}
        hint={
          isOther
            ? "Another kind of action (kept as it is, never run)"
            : isUnread
              ? "What the page does now stays unless you choose something else."
              : undefined
        }
      >
        <Choice
          label={name}
          value={value.choice}
          disabled={isReading}
          choices={[
            { value: "none", label: "Nothing" },
            { value: "goto", label: "Go to page" },
            { value: "uri", label: "Open link" },
            ...(isUnread || isOther ? [{ value: "keep", label: kept } as const] : []),
          ]}
          onChange={(choice: ActionChoice["choice"]) => onChange({ ...value, choice })}
        />
      </Field>
      {value.choice === "goto" && (
        <input
          type="number"
          className="input"
          aria-label={`${name} page`}
          min={1}
          max={pageCount}
          value={value.page}
          onChange={({ target }) => onChange({ ...value, page: target.value })}
        />
      )}
      {value.choice === "uri" && (
        <input
          type="url"
          className="input"
          aria-label={`${name} link`}
          placeholder="https://"
          maxLength={MAX_URI_LENGTH}
          value={value.uri}
          onChange={({ target }) => onChange({ ...value, uri: target.value })}
        />
      )}
    </div>
  );
}

/** Tells whether it was done; the person is told why not. */
export async function savePageActions(edit: PageActionEdit): Promise<boolean> {
  const isDone = await changeDrawing("Page actions", async (before) => {
    // Loaded on demand, so the code that writes the actions is fetched only when someone saves.
    const { writePageActions } = await import("@quorvel/editing/pages/navigation/pageActions");
    return { bytes: await writePageActions(before, [edit]), result: true };
  });
  if (!isDone) return false;
  // The edit counts from 0, so entry 4 is reported as page 5.
  showToast(`Page ${edit.page + 1}: actions saved`);
  return true;
}
