/*
 * Collects a name, the people to invite and the drawings for a new session, then starts it and
 * joins it. Drawings come from files of this computer, the drawing in front or the library, and
 * all three pass through `add` into one list. `start` checks the input, has startSession do the
 * work, closes the dialog and hands over to joinSession. Failures on the way end up in one notice,
 * and unmounting the dialog aborts a start that is under way.
 */
import "./sessions.css";
import { isPdfFile } from "@app/model/pdfFiles";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { closeHubDialog, navigateHub, useHubStore } from "@app/state/hubStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useRef, useState } from "react";
import { HubDialog } from "../../hub/shared/HubDialog";
import type { LibraryItem } from "../../library/store/libraryItems";
import { checkItemName, formatJoinCode, splitEmailList } from "../../namesAndJoinCodes";
import { joinSession, NEEDS_EMAIL, sessionServer } from "./joinSession";
import {
  drawingInFront,
  drawingOfFile,
  drawingOfLibrary,
  latestOfLibrary,
  nameOfFront,
  type SessionDrawing,
  startSession,
  withAdded,
} from "./startingSession";

/**
 * Limits the name in three places: the suggestion, the input and the check before starting.
 */
const LONGEST_NAME = 200;
/**
 * Takes off one ending in any case: "Plan.PDF" gives "Plan", and "a.pdf.pdf" gives "a.pdf".
 */
const withoutEnding = (name: string) => name.replace(/\.pdf$/i, "");

/** The addresses of people to invite. Fails with a sentence when one is none. */
export function readInvited(text: string): readonly string[] {
  const { valid, invalid } = splitEmailList(text);
  // One bad address fails the whole text, so nobody is invited from a list that is only partly
  // right.
  if (invalid.length > 0) throw new Error(`Not e-mail addresses: ${invalid.join(", ")}`);
  return valid;
}

function addEmail(): void {
  closeHubDialog();
  navigateHub({ view: "settings" });
}

/** `arg` are the drawings to begin with. */
export function StartSessionDialog({ arg }: { readonly arg: readonly SessionDrawing[] | null }) {
  // `arg` counts for the first render only; later changes come through `add` and the remove
  // buttons. Names serve as React keys in the list below, so they have to differ.
  const [drawings, setDrawings] = useState(arg ?? []);
  // Null until the document is ready. It also decides whether the button for the open drawing is
  // there.
  const open = useAppStore(({ doc }) => (doc.phase === "ready" ? doc.name : null));
  // Null means the person hasn't touched the name. An emptied field is "" and stays empty, because
  // `??` only replaces null and undefined.
  const [typed, setTyped] = useState<string | null>(null);
  // While untouched, the name follows the first drawing, so "Plan.pdf" suggests "Plan", and
  // removing that drawing suggests the next one's name. The cut is needed here because `maxLength`
  // limits typing, not a value set by code.
  const name = typed ?? withoutEnding(drawings[0]?.name ?? open ?? "").slice(0, LONGEST_NAME);
  const [invited, setInvited] = useState("");
  const [restricted, setRestricted] = useState(true);
  const hasEmail = useHubStore(({ profile }) => profile.email !== "");
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  // Kept in a ref so that the cleanup on unmount reaches the controller of the latest start, not
  // the one from the first render.
  const starting = useRef(new AbortController());
  useEffect(() => () => starting.current.abort(), []);

  // Builds on the list as it is by then, since the open drawing arrives later and others may have
  // been added or removed meanwhile.
  const add = (added: readonly SessionDrawing[]) => setDrawings((before) => withAdded(before, added));
  const tell = (failure: unknown) => setError(messageOf(failure));
  const start = async () => {
    // Each try gets a new controller, as one that was aborted stays aborted.
    starting.current = new AbortController();
    const { signal } = starting.current;
    setError(null);
    setIsBusy(true);
    try {
      // Name and addresses are checked before the server is asked, so a mistake in either leaves
      // no session behind. Throwing takes them the same way as a failure of the server.
      const checked = checkItemName(name, LONGEST_NAME);
      if (!checked.ok) throw new Error(checked.message);
      const session = { name: checked.name, invite: readInvited(invited), restricted };
      const { id, code } = await startSession(sessionServer(), session, drawings, signal);
      // Closes before joining, because the session is there by now and joinSession goes to the
      // viewer. Busy is never reset on this path, which leaves no moment for a second start.
      closeHubDialog();
      showToast(`Session ${formatJoinCode(code)} started. Share the code or the link.`);
      // The second argument lets joinSession find the copy of the drawing in front and go on in it
      // at the same page.
      await joinSession(id, nameOfFront(drawings));
    } catch (failure) {
      // Aborted means the dialog is gone, so there is neither a notice to show nor a button to
      // free.
      if (signal.aborted) return;
      tell(failure);
      setIsBusy(false);
    }
  };
  // A name of blanks alone doesn't count. The finer rules for names are left to checkItemName,
  // whose message is shown after the click.
  const canStart = hasEmail && name.trim() !== "" && drawings.length > 0;
  const buttons = (
    <DialogButtons onCancel={closeHubDialog} busy={isBusy} disabled={!canStart} onClick={() => void start()}>
      {isBusy ? "Starting..." : "Start"}
    </DialogButtons>
  );
  return (
    <HubDialog title="Start a session" holdsBackdrop={isBusy} footer={buttons}>
      {!hasEmail && <Notice tone="info" text={NEEDS_EMAIL} action={{ label: "Settings", run: addEmail }} />}
      {error && <Notice tone="error" text={error} />}
      <Field label="Name">
        <input
          className="input"
          value={name}
          maxLength={LONGEST_NAME}
          onChange={({ target }) => setTyped(target.value)}
        />
      </Field>
      <Field label="Invite">
        <input
          className="input"
          value={invited}
          placeholder="E-mail addresses, separated by commas"
          spellCheck={false}
          onChange={({ target }) => setInvited(target.value)}
        />
      </Field>
      <CheckRow
        label="Only invited people join straight away; others wait for me"
        value={restricted}
        onChange={setRestricted}
      />
      <section className="session-drawings" aria-label="Drawings">
        <h3>Drawings</h3>
        {drawings.length === 0 && <p className="quiet">Add at least one drawing to start the session.</p>}
        <ul>
          {drawings.map((drawing) => (
            <li key={drawing.name}>
              <span className="cut fill" title={drawing.name}>
                {drawing.name}
                {drawing.note && <span className="quiet"> ({drawing.note.replace(/\.$/, "")})</span>}
              </span>
              <BarButton
                icon="close"
                label={`Remove ${drawing.name}`}
                small
                disabled={isBusy}
                onClick={onFirstClick(() => setDrawings(drawings.filter((other) => other !== drawing)))}
              />
            </li>
          ))}
        </ul>
        <div className="sources">
          <FileButton
            label="Drawings from this computer"
            accept=".pdf,application/pdf"
            multiple
            disabled={isBusy}
            onPick={(files) => add(files.filter(isPdfFile).map(drawingOfFile))}
          >
            From this computer
          </FileButton>
          {open !== null && (
            <Button disabled={isBusy} onClick={() => void drawingInFront().then((one) => add([one]), tell)}>
              The open drawing
            </Button>
          )}
        </div>
        <LibraryFiles disabled={isBusy} onPick={(item) => add([drawingOfLibrary(item)])} />
      </section>
    </HubDialog>
  );
}

interface LibraryFilesProps {
  readonly disabled: boolean;
  readonly onPick: (item: LibraryItem) => void;
}

/**
 * Asks for the library once, on mount. Still loading, failed and empty look the same: the section
 * is absent.
 */
function LibraryFiles({ disabled, onPick }: LibraryFilesProps) {
  const [items, setItems] = useState<readonly LibraryItem[]>([]);
  useEffect(() => {
    latestOfLibrary().then(setItems, () => {}); // the other sources are there without it
  }, []);
  if (items.length === 0) return null;
  return (
    <fieldset disabled={disabled}>
      <legend>From the library</legend>
      {items.map((item) => (
        <button key={item.id} type="button" className="btn link" title={item.name} onClick={() => onPick(item)}>
          <span className="cut">{item.name}</span>
        </button>
      ))}
    </fieldset>
  );
}
