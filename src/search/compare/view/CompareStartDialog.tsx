/*
 * Leads from picking a second drawing to a started comparison, in two steps. ChooseDialog reads
 * another tab or a PDF file and hands the result up to StartDialog, which then shows RolesDialog.
 * There the person settles which side is the original, which sheets belong together and which of
 * them to compare. Comparing the drawing with itself skips the second step. The viewer store's
 * dialog entry opens and closes the whole, and the choices live in component state, so they are
 * gone once it closes.
 */
import "./compare.css";
import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import { drawingAheadOf, presentContent } from "@app/drawings/exporting/presentFiles";
import {
  assignSheet,
  isPlainSheetPairing,
  plainSheetPairs,
  reverseSheetPairs,
  type SheetPair,
  sheetPairsToCompare,
} from "@app/model/sheets/sheetPairs";
import { readFileBytes } from "@app/state/app-store/fileReading";
import { useAppStore } from "@app/state/app-store/useAppStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { tabDisplayNames } from "@app/state/viewer-store/tabList";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { FileName } from "@app/widgets/FileName";
import { CheckRow } from "@app/widgets/field/choices";
import { Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { useEffect, useRef, useState } from "react";
import {
  type ChosenIssue,
  type Issue,
  isChosenNewer,
  isOrderKnown,
  pairSheets,
  readIssues,
} from "../comparison/issues";
import { compareWithItself, startComparison } from "../comparison/runningComparison";
import { shortDate } from "../report/parsePdfDate";
import { SheetTable } from "./SheetTable";

/** A larger file is read when the comparison starts. */
const MAX_READ_BYTES = 16_777_216;

/**
 * Clearing the entry unmounts the dialog, and with it a reading that is still under way is
 * aborted.
 */
function closeDialog(): void {
  viewerStore.set({ dialog: null });
}

/** Chooses what the drawing in front is compared with. */
export function CompareStartDialog() {
  // The inner dialog is mounted only while open, so each opening starts again at the first step.
  const isOpen = useViewerStore(({ dialog }) => dialog === "compare");
  return isOpen ? <StartDialog /> : null;
}

function StartDialog() {
  // Null shows the first step. "Other file" sets it back to null, which drops the roles and pairs
  // settled so far.
  const [issue, setIssue] = useState<ChosenIssue | null>(null);
  return issue ? <RolesDialog issue={issue} onOther={() => setIssue(null)} /> : <ChooseDialog onChoose={setIssue} />;
}

/**
 * Offers the active drawing itself, the other tabs and a file from disk. The last two go through
 * choose, which reports progress and failures here.
 */
function ChooseDialog({ onChoose }: { readonly onChoose: (issue: ChosenIssue) => void }) {
  const { tabs, active } = useViewerStore((state) => state.tabs);
  // Null means that nothing is being read; a total of 0 means that reading has begun but the
  // number of sheets isn't known yet.
  const [progress, setProgress] = useState<{ readonly done: number; readonly total: number } | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const reading = useRef(new AbortController());
  // The ref is read at unmounting, not at mounting, so the controller of the latest reading is the
  // one aborted.
  useEffect(() => () => reading.current.abort(), []);
  const names = tabDisplayNames(tabs);
  const name = names.get(active ?? "") ?? "";
  const isBusy = progress !== null;

  // Reads one candidate and passes it on. The content comes as a function, so that a failure to
  // get it lands in the same catch as a failure to read its sheets, and both are shown with the
  // chosen name. If readIssues gives nothing, the dialog stays open for another choice.
  const choose = async (
    chosenName: string,
    read: () => Promise<Uint8Array | BlobLike>,
    { drawing = null, isOlder = false }: { readonly drawing?: Drawing | null; readonly isOlder?: boolean } = {},
  ) => {
    // An aborted controller can't be used again, so each reading gets its own. The signal is kept
    // in a local constant, as the ref may point to a later reading by the time this one ends.
    reading.current = new AbortController();
    const { signal } = reading.current;
    setFailure(null);
    // Set before the first wait, so the buttons are disabled at once.
    setProgress({ done: 0, total: 0 });
    try {
      const chosen = await read();
      const onProgress = (done: number, total: number) => setProgress({ done, total });
      const issue = await readIssues(chosen, chosenName, onProgress, signal, drawing);
      if (issue && !signal.aborted) onChoose({ ...issue, isOlder });
    } catch (error) {
      setFailure(`${chosenName} could not be read: ${messageOf(error)}`);
    }
    // After an abort the dialog is gone or has moved on, so its progress is left alone.
    if (!signal.aborted) setProgress(null);
  };
  const chooseFile = () =>
    pickFiles({ accept: "application/pdf,.pdf" }, async ([file]) => {
      // People look here for what they changed since the last save.
      const ahead = await drawingAheadOf(file);
      // A file below the limit is read into memory now. From 16,777,216 bytes on, the file object
      // itself is passed on, and RolesDialog reads its bytes when Compare is clicked.
      const read = async () => (file.size < MAX_READ_BYTES ? readFileBytes(file) : file);
      // A drawing's issues often have one name, and both stand side by side from here on, also in the reports.
      const chosenName = [...names.values()].includes(file.name) ? `${file.name} (chosen file)` : file.name;
      // The file counts as the older side only if the drawing that is ahead of it is the one in
      // front. The null test keeps "nothing is ahead" from matching a missing front drawing.
      const isOlder = ahead !== null && ahead === frontDrawing();
      // A file with a drawing ahead of it is named "plan.pdf (as saved)". Otherwise "plan.pdf"
      // becomes "plan.pdf (chosen file)" if a tab already shows that name, and stays as it is if
      // none does.
      await choose(ahead ? `${file.name} (as saved)` : chosenName, read, { isOlder });
    });
  const status = progress && (
    <span role="status">
      {progress.total > 0 ? `Reading sheets ${progress.done} of ${progress.total}` : "Reading sheets"}
    </span>
  );
  const footer = (
    <>
      {status}
      <span className="fill" />
      <Button onClick={closeDialog}>Close</Button>
    </>
  );
  // The active tab is left out of the list, since its own entry at the top stands for it. Another
  // tab passes its drawing along with its content, which a file from disk doesn't have.
  return (
    <DialogShell title={`Compare ${name} with`} onClose={closeDialog} footer={footer}>
      {failure && <Notice tone="error" text={failure} />}
      <ul className="compare-choices">
        <li>
          <span className="cut fill" title={name}>
            {name} (second view)
          </span>
          <Button
            disabled={isBusy}
            help="Show this drawing in both panes, each with its own page and zoom"
            onClick={() => {
              closeDialog();
              compareWithItself();
            }}
          >
            Side by side
          </Button>
        </li>
        {tabs
          .filter(({ id }) => id !== active)
          .map(({ id, drawing }) => (
            <li key={id}>
              <FileName className="fill" name={names.get(id)!} title={names.get(id)} />
              <Button
                disabled={isBusy}
                label={`Compare with ${names.get(id)}`}
                onClick={() => void choose(names.get(id)!, () => presentContent(drawing), { drawing })}
              >
                Compare
              </Button>
            </li>
          ))}
      </ul>
      <Button icon="open" disabled={isBusy} onClick={chooseFile}>
        Choose a PDF
      </Button>
    </DialogShell>
  );
}

interface RolesDialogProps {
  readonly issue: ChosenIssue;
  readonly onOther: () => void;
}

/**
 * Settles the roles and the sheet pairs of an issue that has been read, then starts the
 * comparison. The open drawing may take either side, so code that needs its pages must look at
 * chosenRevised first.
 */
function RolesDialog({ issue, onOther }: RolesDialogProps) {
  const { chosen, open, content } = issue;
  const markups = useAppStore((state) => state.markups);
  // Markups count pages from 1 and sheet pairs from 0, so a markup on page 3 marks index 2.
  // Several markups on a page count once.
  const markedPages = new Set(markups.map(({ page }) => page - 1));
  // The files' order is only a first proposal, worked out once; afterwards the Swap button
  // decides.
  const [chosenRevised, setChosenRevised] = useState(() => isChosenNewer(issue));
  const [old, revised] = chosenRevised ? [open, chosen] : [chosen, open];
  // Computed for the first roles only; swapping and assigning change the pairs from there. Null
  // means there is no pairing by sheet, and compare falls back to plainSheetPairs.
  const [pairs, setPairs] = useState(() => pairSheets(old, revised));
  const [showsUnmatched, setShowsUnmatched] = useState(true);
  const [markedOnly, setMarkedOnly] = useState(false);
  const [isStarting, setIsStarting] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const start = useRef<HTMLButtonElement>(null);
  // With the focus on the Compare button, Enter accepts the proposed roles and pairs.
  useEffect(() => start.current?.focus(), []);
  // A plain pairing needs no table, so the dialog stays narrow and no pairs are passed on unless
  // the marked sheets are singled out.
  const isPlain = pairs === null || isPlainSheetPairing(pairs, old.pageCount, revised.pageCount);

  // Both states must change together, as the pairs name their sides. The pairs are reversed rather
  // than worked out again, which keeps the matches set by hand.
  const swap = () => {
    setChosenRevised(!chosenRevised);
    setPairs(pairs && reverseSheetPairs(pairs));
  };
  const compare = async () => {
    // Taken before the wait for the file, so it is the drawing that was in front at the click.
    const drawing = frontDrawing();
    setIsStarting(true);
    try {
      // A small file was already read in the first step; a large one is read here, while the
      // button shows as busy.
      const read = content instanceof Uint8Array ? content : await readFileBytes(content);
      const all = pairs ?? plainSheetPairs(old.pageCount, revised.pageCount);
      // The open drawing is on the old side when the chosen one is the revised.
      const openSide = chosenRevised ? "old" : "new";
      // A pair without a page on the open side is looked up as -1, which no markup gives, so it
      // never counts as marked.
      const isMarked = (pair: SheetPair) => markedPages.has(pair[openSide] ?? -1);
      // The unmatched sheets are dealt with first, then the markups narrow the rest. With markups
      // on page 3 alone and the open drawing as original, what remains is the pair whose old index
      // is 2.
      const wanted = sheetPairsToCompare(all, !showsUnmatched).filter((pair) => !markedOnly || isMarked(pair));
      const names = old.sheets && revised.sheets ? { old: old.sheets, new: revised.sheets } : undefined;
      // Closed before the comparison starts, which isn't awaited: it runs on without this
      // component.
      closeDialog();
      // A plain pairing of all sheets is passed on by leaving the pairs out. Marking "only marked
      // sheets" makes an explicit list necessary even then.
      const chosenPairs = isPlain && !markedOnly ? {} : { pairs: wanted, names, markedOnly };
      void startComparison(read, chosen.name, {
        of: drawing,
        chosenDrawing: issue.drawing,
        chosenRevised,
        ...chosenPairs,
      });
    } catch (error) {
      setFailure(`${chosen.name} could not be read: ${(error as Error).message}`);
      // Needed after a failure only, so that the person can try again or choose another file;
      // after success the dialog is closed.
      setIsStarting(false);
    }
  };
  const footer = (
    <>
      <span className="fill" />
      <Button disabled={isStarting} onClick={onOther}>
        Other file
      </Button>
      <Button ref={start} kind="primary" busy={isStarting} onClick={compare}>
        Compare
      </Button>
    </>
  );
  // The table needs the sheets of both sides to name its rows. The markup choice appears only if
  // the open drawing has markups.
  return (
    <DialogShell title="Compare" onClose={closeDialog} footer={footer} wide={!isPlain}>
      {failure && <Notice tone="error" text={failure} />}
      <fieldset className="compare-roles">
        <legend>Original and revised</legend>
        <Role title="Original" issue={old} isOpen={old === open} />
        <BarButton icon="swap" label="Swap" word="Swap" help="Swap original and revised" onClick={swap} />
        <Role title="Revised" issue={revised} isOpen={revised === open} />
      </fieldset>
      {!isOrderKnown(issue) && (
        <Notice
          tone="warn"
          text="The files don't tell which of them is newer. Swap them if the older one isn't the original: what was added would count as removed."
        />
      )}
      {markedPages.size > 0 && (
        <div title="Read only the sheets of the open drawing that carry your markups">
          <CheckRow
            label={`Only sheets I have marked up (${markedPages.size})`}
            value={markedOnly}
            onChange={setMarkedOnly}
          />
        </div>
      )}
      {pairs && !isPlain && old.sheets && revised.sheets && (
        <SheetTable
          pairs={pairs}
          oldSheets={old.sheets}
          newSheets={revised.sheets}
          onAssign={(page: PageIndex, match) => setPairs(assignSheet(pairs, page, match))}
          showsUnmatched={showsUnmatched}
          onShowUnmatched={setShowsUnmatched}
        />
      )}
    </DialogShell>
  );
}

/**
 * Parts that don't apply are false and are filtered out before joining, so there is no stray comma
 * when the side isn't open or has no date.
 */
function Role({ title, issue, isOpen }: { readonly title: string; readonly issue: Issue; readonly isOpen: boolean }) {
  return (
    <p className="compare-role">
      <strong>{title}</strong>
      <FileName name={issue.name} title={issue.name} />
      <span className="quiet">
        {[isOpen && "Open", issue.date !== null && shortDate(issue.date)].filter(Boolean).join(", ")}
      </span>
    </p>
  );
}
