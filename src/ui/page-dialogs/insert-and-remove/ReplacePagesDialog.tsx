/*
 * Swaps pages of the current drawing for pages of another file and says beforehand what will be
 * lost. The range and the picked pages feed useSheetOrder, which pairs old and new pages by sheet
 * number in the background. Its answer and the two check boxes decide the order of the new pages
 * and which markups are carried over. The same values produce the hint, the warning and the
 * arguments of replacePages, so a change to one must be made to the others.
 */
import { replacePages } from "@app/commands/pages/insert-replace-extract/inserting";
import { pairBySheetNumbers, type SheetPairs } from "@app/commands/pages/insert-replace-extract/sheetOrder";
import type { MarkupRow } from "@app/model/markupRow";
import { countText, namesText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { PageRangeField, usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { CheckRow } from "@app/widgets/field/choices";
import { Notice, Progress } from "@app/widgets/notices";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { legendTableOf } from "@quorvel/annotations/model/data-records/legendTable";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useEffect, useState } from "react";
import { type PickedPages, SourcePicker } from "./SourcePicker";

interface ReplacePagesDialogProps {
  readonly pages: readonly PageNumber[];
  readonly file?: InsertSource;
}

export function ReplacePagesDialog({ pages, file }: ReplacePagesDialogProps) {
  const range = usePageRangeText(pages);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const progress = usePagePanelStore((state) => state.progress);
  const markups = useAppStore((state) => state.markups);
  const formFields = useAppStore((state) => state.formFields);
  const [keepsMarkups, setKeepsMarkups] = useState(true);
  const [chosen, setChosen] = useState<PickedPages>({ source: file ?? null, pages: [] });
  const { source } = chosen;
  const replaced = range.pages.length;
  const sheets = useSheetOrder(range.pages, chosen);
  const [goesByNumber, setGoesByNumber] = useState(true);
  // Null when matching is switched off or when no pairs are known. Markups then follow by position
  // instead of by sheet number.
  const formerPages = goesByNumber ? sheets.formerPages : null;
  // Waiting for the sheet numbers blocks the button. Once the wait is given up, isReading is false
  // again and the person can go on without them.
  const isReady = source !== null && chosen.pages.length > 0 && replaced > 0 && !sheets.isReading;
  const replace = () => {
    if (!source) return;
    // Falls back to the picked pages in ascending order when matching is off or the reading found
    // no other order.
    const newPages = (goesByNumber && sheets.order) || chosen.pages;
    // The last argument has three forms: false drops the markups, a list of former pages carries
    // them over by sheet number, and true carries them over by position.
    const isDone = replacePages(range.pages, source, newPages, keepsMarkups && (formerPages ?? true));
    void isDone.then((done) => done && closePageDialog());
  };
  // Without a new page of their own, the markups of a page go with it.
  const isFollowed = (page: PageNumber, place: number) =>
    keepsMarkups && (formerPages ? formerPages.includes(page) : place < chosen.pages.length);
  // Pages whose markups are removed. If pages 4, 5 and 6 are replaced by two new pages without
  // pairs, places 0 and 1 are followed and page 6 is leaving. With markups not kept, all replaced
  // pages are leaving.
  const leaving = new Set(range.pages.filter((page, place) => !isFollowed(page, place)));
  const lost = markups.filter(({ page }) => leaving.has(page)).length;
  // Form fields are counted on all replaced pages, whatever the check box for markups says.
  const lostFields = formFields.filter(({ page }) => range.pages.includes(page)).length;
  // A count of zero leaves false in the list, which the filter below drops, so "and" appears only
  // between two real losses.
  const losses = [lost > 0 && countText(lost, "markup"), lostFields > 0 && countText(lostFields, "form field")];
  const removed = losses.filter(Boolean).join(" and ");
  // Until a file is chosen, each page may get a new one.
  const staying = source ? range.pages.filter((page) => !leaving.has(page)) : range.pages;
  const approvals = keepsMarkups ? approvalsOn(staying, markups) : [];
  // The labels are indexed from 0 and page numbers count from 1. With an empty range this is
  // undefined, but the hint that uses it is shown only when isReady holds.
  const place = range.labels[range.pages[0]! - 1];
  const inPlace =
    sheets.order && goesByNumber
      ? "Each page is swapped in place, for the one with its sheet number."
      : "Each page is swapped in place, in order.";
  // Empty when markups aren't kept, which also silences the warning about sheets that are gone,
  // since no markup could end up on a wrong sheet.
  const markedPages = new Set(keepsMarkups ? markups.map(({ page }) => page) : []);
  // If another order was found but the person declined it, the pairs aren't used and the warning
  // doesn't apply.
  const gone = sheets.order && !goesByNumber ? [] : sheets.gone.filter((page) => markedPages.has(page));
  const hint =
    replaced === chosen.pages.length
      ? inPlace
      : `The ${countText(chosen.pages.length, "new page")} go${chosen.pages.length === 1 ? "es" : ""} where page ${place} is.`;
  const late = sheets.isLate ? " The sheet numbers are still being read." : "";
  // The removed text is empty when nothing is lost, and the template then adds nothing.
  const outcome = isReady ? `${hint}${late}${removed && ` ${removed} will be removed.`}` : undefined;
  return (
    <DialogShell
      wide
      title="Replace pages"
      onClose={closePageDialog}
      footer={
        <DialogButtons onCancel={closePageDialog} busy={isBusy} disabled={!isReady} onClick={replace}>
          Replace {replaced > 0 && countText(replaced, "page")}
        </DialogButtons>
      }
    >
      <PageRangeField label="Replace" range={range} hint={sheets.isReading ? "Reading the sheet numbers" : outcome} />
      <SourcePicker chosen={chosen} onChange={setChosen} />
      {(sheets.order || (sheets.formerPages && keepsMarkups)) && (
        <CheckRow
          label="Match pages by sheet number"
          note={
            sheets.order
              ? "The new pages stand in another order."
              : "Markups go to the new pages with the same numbers."
          }
          value={goesByNumber}
          onChange={setGoesByNumber}
        />
      )}
      {gone.length > 0 && (
        <Notice tone="warn" text={goneText(gone.map((page) => range.labels[page - 1] ?? `${page}`))} />
      )}
      <CheckRow
        label="Keep markups and scale on the new pages"
        note={approvalsText(approvals)}
        value={keepsMarkups}
        onChange={setKeepsMarkups}
      />
      {isBusy && progress && <Progress label="Reading sheets" {...progress} />}
    </DialogShell>
  );
}

/** Nobody is held up any longer, in milliseconds. What is read later still shows. */
const MOST_PATIENCE = 8000;

interface SheetOrder extends SheetPairs {
  /** The person should wait for the order. */
  readonly isReading: boolean;
  /** It took too long to wait for, and is still to come. */
  readonly isLate: boolean;
}

/**
 * Doubles as the starting state and as the base of later states, so a field that a result doesn't
 * mention falls back to its value here.
 */
const UNORDERED: SheetOrder = { isReading: false, isLate: false, order: null, gone: [], formerPages: null };

/** Markups would come to lie on other sheets when a new issue has its sheets in another order. */
function useSheetOrder(replaced: readonly PageNumber[], { source, pages }: PickedPages): SheetOrder {
  const [sheets, setSheets] = useState(UNORDERED);
  // The effect below depends on this text rather than on the array, so an array with the same page
  // numbers but a new identity doesn't start another reading.
  const replacedText = replaced.join(" ");
  useEffect(() => {
    const reading = new AbortController();
    // Ignores results of a reading that a newer one has replaced. Spreading over UNORDERED also
    // ends the waiting, since isReading goes back to false.
    const show = (found: Partial<SheetOrder>) => {
      if (!reading.signal.aborted) setSheets({ ...UNORDERED, ...found });
    };
    // The empty text must be caught here: splitting it would give one empty string, which Number
    // turns into page 0.
    if (!source || replacedText === "") {
      show({});
      return;
    }
    setSheets({ ...UNORDERED, isReading: true });
    // Only the waiting ends here. The reading isn't aborted, so its result still replaces this
    // state when it arrives.
    const timer = setTimeout(() => show({ isLate: true }), MOST_PATIENCE);
    pairBySheetNumbers(replacedText.split(" ").map(Number), source, pages, reading.signal)
      .then(show, (error) => {
        // An aborted reading may reject as well, and that isn't worth a warning. After a real
        // failure the dialog goes on without pairs.
        if (!reading.signal.aborted) console.warn("The sheet numbers could not be read:", error);
        show({});
      })
      .finally(() => clearTimeout(timer));
    // Runs before the next reading and when the dialog goes away. Aborting is what turns show into
    // a no-op for the old reading.
    return () => {
      clearTimeout(timer);
      reading.abort();
    };
  }, [replacedText, source, pages]);
  return sheets;
}

/** A sheet that was dropped from a set has no page in its new issue, but the pages are swapped one for one. */
function goneText(pages: readonly string[]): string {
  const names = namesText(pages);
  return pages.length === 1
    ? `No new page has the sheet number of page ${names}. Its markups will lie on another sheet.`
    : `No new pages have the sheet numbers of pages ${names}. Their markups will lie on other sheets.`;
}

const MOST_NAMED = 3;

/** What the stamps of these pages say, and who says it. */
function approvalsOn(pages: readonly PageNumber[], markups: readonly MarkupRow[]): string[] {
  // Without a drawing in front there is no store, no stamp is found and the list stays empty.
  const store = frontDrawing()?.store;
  return markups.flatMap(({ id, kind, page, author }) => {
    // The rows carry only a summary, so the full stamp is looked up by its id, and only for stamps
    // on the given pages.
    const stamp = kind === "stamp" && pages.includes(page) ? store?.get(id) : undefined;
    // Returning an empty list makes flatMap skip the row. This drops rows without a stamp, picture
    // stamps and stamps whose data holds a legend table.
    if (stamp?.type !== "stamp" || stamp.image || legendTableOf(stamp.data)) return [];
    // The status of a dynamic stamp wins over the name of the stamp.
    const status = `"${readDynamicStamp(stamp.data)?.status ?? stamp.name}"`;
    return [author ? `${status} by ${author}` : status];
  });
}

/** Nobody has decided anything about the new pages yet, but the stamps will say so. */
function approvalsText(approvals: readonly string[]): string | undefined {
  if (approvals.length === 0) return undefined;
  // Zero or negative for up to three stamps, which leaves out the ending. Five stamps give three
  // names "and 2 more".
  const more = approvals.length - MOST_NAMED;
  const named = approvals.slice(0, MOST_NAMED).join(", ");
  return `The stamps of the old pages are kept, too: ${named}${more > 0 ? ` and ${more} more` : ""}.`;
}
