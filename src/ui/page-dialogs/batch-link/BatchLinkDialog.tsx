/*
 * Scans sheets for text that names other sheets, lets the person go through the findings, and then
 * adds links or updates earlier ones. useBatchScan supplies the scan; while it is read and no
 * result stands, BatchLinkDialog shows Review, otherwise progress, an error or the closing
 * sentence. Adding, updating and undoing go through the shared run function, which holds the busy
 * flag and stores the sentence to show. Review keeps its own selection, which starts afresh with
 * each scan.
 */
import "./batchLink.css";
import { addBatchLinks, unsavedText, updateBatchLinks } from "@app/commands/drawing-set/batch-links/batchLinkMarkups";
import {
  type BatchScan,
  type LinkCandidate,
  scanBatchLinks,
} from "@app/commands/drawing-set/batch-links/scanBatchLinks";
import {
  batchLinkStore,
  closeBatchLink,
  countUndoable,
  leftOutText,
  rememberBatch,
  undoBatch,
} from "@app/commands/drawing-set/link-review/batchLinkDialog";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { Empty, Notice, Progress } from "@app/widgets/notices";
import { useEffect, useState } from "react";
import { readPageLinksOf } from "../../sheet/links/frontLinks";
import { FoundLinks, OldLinks } from "./linkLists";

/**
 * A total of 1 keeps the share that is done defined, as 0 of 1, before the first progress report.
 */
const START: BatchScanState = { kind: "reading", done: 0, total: 1 };

/** Links the sheet numbers in the text of a drawing, or of a whole set, to their sheets. */
export function BatchLinkDialog() {
  const [withTitles, setWithTitles] = useState(false);
  // Stays null until a piece of work succeeds. From then on the sentence takes the place of the
  // review, and nothing here sets it back to null.
  const [result, setResult] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const state = useBatchScan(withTitles);
  const undoable = useStore(batchLinkStore, countUndoable);
  // It brings the drawings of a set to the front itself, and stays. When it is done, the person may have gone on to another.
  const isVisiting = isBusy || state.kind === "reading";
  // The initializer keeps the drawing that was in front when the dialog opened; later renders do
  // not replace it.
  const [drawing] = useState(frontDrawing);
  // While drawings are being visited, a different one in front is expected, so the check is
  // skipped. The effect runs again when isVisiting turns false, and closes the dialog if the front
  // drawing is not the first one by then.
  useEffect(() => {
    if (!isVisiting && frontDrawing() !== drawing) closeBatchLink();
  }, [isVisiting, drawing]);

  /** Gives the sentence that stands in the dialog afterwards. */
  const run = (label: string, work: () => Promise<string>) => {
    // Busy is set before the work starts and cleared whether it succeeds or fails. A failure is
    // reported and leaves the result as it was: after a failed add the review is still there with
    // its selection, and after a failed undo the earlier sentence remains.
    setIsBusy(true);
    work()
      .then(setResult, (error) => reportEngineFailure(label, error))
      .finally(() => setIsBusy(false));
  };
  const undo = () =>
    run("Undoing Batch Link", async () => {
      const removed = countText(await undoBatch(), "link");
      showToast(`Removed ${removed}`);
      return `Removed ${removed}.`;
    });
  const undoButton = undoable > 0 && (
    <Button disabled={isBusy} onClick={undo}>
      Undo Batch Link ({countText(undoable, "link")})
    </Button>
  );
  // While work is running this does nothing, so the dialog cannot be dismissed halfway through a
  // batch.
  const close = () => isBusy || closeBatchLink();

  // Switching the titles option sends the state back to reading, which unmounts Review. The next
  // scan therefore gets a new Review; without that gap its local selection would still hold the
  // candidates of the scan before.
  if (state.kind === "read" && result === null) {
    const toggle = <CheckRow label="Match sheet titles and page labels" value={withTitles} onChange={setWithTitles} />;
    return <Review scan={state.scan} titles={toggle} undo={undoButton} isBusy={isBusy} run={run} onClose={close} />;
  }
  return (
    <DialogShell
      title="Batch Link"
      wide
      onClose={close}
      outlivesDrawing={isVisiting}
      holdsBackdrop={isBusy}
      footer={
        <>
          {undoButton}
          <span className="fill" />
          <Button disabled={isBusy} onClick={close}>
            Close
          </Button>
        </>
      }
    >
      {result !== null ? (
        <Empty text={result} />
      ) : state.kind === "reading" ? (
        // Each sheet is gone through twice, so that the numbers would name twice as many sheets as there are.
        <Progress label="Reading sheets" done={state.done} total={state.total} text="" />
      ) : (
        <Notice tone="error" text="This drawing could not be read." />
      )}
    </DialogShell>
  );
}

/**
 * The titles row and the undo button arrive as finished elements, because the state behind them
 * belongs to BatchLinkDialog and must outlast a Review.
 */
interface ReviewProps {
  readonly scan: BatchScan;
  readonly titles: React.ReactNode;
  readonly undo: React.ReactNode;
  readonly isBusy: boolean;
  readonly run: (label: string, work: () => Promise<string>) => void;
  readonly onClose: () => void;
}

/** Nothing is changed before the person has seen what would be. */
function Review({ scan, titles, undo, isBusy, run, onClose }: ReviewProps) {
  const [isRebuild, setIsRebuild] = useState(false);
  // A working copy of the candidates: rows are switched, retargeted and dropped here, while the
  // scan itself stays as it was read.
  const [found, setFound] = useState(scan.candidates);
  // Ids of old links that are to be left alone. It starts empty, so each proposed change is
  // applied unless the person unticks it.
  const [kept, setKept] = useState<ReadonlySet<string>>(new Set());
  const wanted = found.filter(({ on }) => on);
  const changes = scan.changes.filter(({ link }) => !kept.has(link.id));

  const add = () =>
    run("Adding the links", async () => {
      const added = await addBatchLinks(scan, wanted);
      rememberBatch(added);
      // The ids come in groups, so they are summed: with 10 wanted and groups of 6 and 3 ids,
      // count is 9 and the sentence adds that 1 could not be made.
      const count = added.reduce((sum, { ids }) => sum + ids.length, 0);
      const missing = wanted.length - count;
      showToast(`Added ${countText(count, "link")}`);
      const missingText = missing > 0 ? ` ${countText(missing, "link")} could not be made.` : "";
      return `Added ${countText(count, "link")}.${missingText}${unsavedText(scan)}`;
    });
  const update = () =>
    run("Updating the links", async () => {
      // Only the changes that are not kept are passed on. The toast gives one total, the dialog
      // tells repointed and removed links apart: 4 and 2 make a toast of 6.
      const { repointed, removed } = await updateBatchLinks(scan, changes);
      showToast(`Updated ${countText(repointed + removed, "link")}`);
      return `Repointed ${repointed}, removed ${removed}.${unsavedText(scan)}`;
    });
  return (
    <DialogShell
      title="Batch Link"
      wide
      onClose={onClose}
      outlivesDrawing={isBusy}
      holdsBackdrop={isBusy}
      footer={
        <>
          {undo}
          <span className="fill" />
          <Button disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          {isRebuild ? (
            <Button kind="primary" busy={isBusy} disabled={changes.length === 0} onClick={update}>
              Update {countText(changes.length, "link")}
            </Button>
          ) : (
            <Button kind="primary" busy={isBusy} disabled={wanted.length === 0} onClick={add}>
              Add {countText(wanted.length, "link")}
            </Button>
          )}
        </>
      }
    >
      <div className="batch-link">
        {scan.isSet && <p>Whole set: {countText(scan.sheets.length, "page")}</p>}
        <div className="bar">
          {titles}
          <span className="fill" />
          <BarButton
            icon="repeat"
            label="Rebuild"
            word="Rebuild"
            help="Check the links that Batch Link made before"
            pressed={isRebuild}
            onClick={() => setIsRebuild(!isRebuild)}
          />
        </div>
        {isRebuild ? (
          <>
            <p role="status">
              {scan.marked} Batch Link {scan.marked === 1 ? "link" : "links"}, {scan.changes.length} to change.
            </p>
            <OldLinks scan={scan} kept={kept} onChange={setKept} />
          </>
        ) : (
          <>
            <div className="bar">
              <p role="status" className="fill">
                {foundText(scan, found.length, wanted.length)}
              </p>
              <Button disabled={found.length === 0} onClick={() => setFound(found.map(selected))}>
                Select all
              </Button>
              <Button
                disabled={found.length === 0}
                onClick={() => setFound(found.map((candidate) => ({ ...candidate, on: false })))}
              >
                Select none
              </Button>
            </div>
            <FoundLinks scan={scan} found={found} onChange={setFound} />
          </>
        )}
      </div>
    </DialogShell>
  );
}

/** Nobody has said yet which sheet an ambiguous title means. */
function selected(candidate: LinkCandidate): LinkCandidate {
  // A candidate with choices comes back unchanged. Select all thus leaves an open one off, while
  // one that already has its sheet and is on stays on.
  return candidate.choices ? candidate : { ...candidate, on: true };
}

/**
 * Clauses with a zero count turn into false and are filtered out, so that no stray commas remain.
 * With 12 found, 10 on, 0 skipped and 1 ambiguous it begins "12 found, 10 on, 1 title names more
 * than one sheet (off)."
 */
function foundText({ skipped, ambiguous, readCount, leftOut }: BatchScan, found: number, on: number): string {
  const parts = [
    `${found} found, ${on} on`,
    skipped > 0 && `${skipped} already linked`,
    ambiguous > 0 && `${ambiguous} ${ambiguous === 1 ? "title names" : "titles name"} more than one sheet (off)`,
  ];
  const read = `${parts.filter(Boolean).join(", ")}. ${countText(readCount, "sheet")} read.`;
  return [read, leftOutText(leftOut)].filter(Boolean).join(" ");
}

type BatchScanState =
  | { readonly kind: "reading"; readonly done: number; readonly total: number }
  | { readonly kind: "failed" }
  | { readonly kind: "read"; readonly scan: BatchScan };

/** Reads the sheets, and again for other choices; the reading before is given up. */
function useBatchScan(withTitles: boolean): BatchScanState {
  const [state, setState] = useState<BatchScanState>(START);
  useEffect(() => {
    // Each run of the effect has its own controller. When withTitles changes or the dialog
    // unmounts, the cleanup aborts it, and tell then ignores whatever the old scan still reports,
    // so a slow earlier scan cannot overwrite a later one.
    const reading = new AbortController();
    const { signal } = reading;
    const tell = (next: BatchScanState) => signal.aborted || setState(next);
    // Needed for the second and later runs, where the state still holds the result of the scan
    // before.
    tell(START);
    const onProgress = (done: number, total: number) => tell({ kind: "reading", done, total });
    scanBatchLinks({ withTitles, signal, onProgress, readLinks: readPageLinksOf }).then(
      (scan) => tell(scan ? { kind: "read", scan } : { kind: "failed" }),
      (error) => {
        console.error("The sheets could not be read:", error);
        tell({ kind: "failed" });
      },
    );
    return () => reading.abort();
  }, [withTitles]);
  return state;
}
