/*
 * Gathers the print choices and hands them to one print command, which either prints or saves a
 * PDF. The chosen range becomes a list of pages, the pages give their sizes, and from these and
 * the layout come the sheet count in the footer and the offer to choose paper by size. The range
 * and layout parts keep the dialog short, but their values meet in the dialog itself. While any
 * page command is busy, both buttons are off and the footer shows its progress instead of the
 * count.
 */
import "./printDialog.css";
import { printPages, spreadPages } from "@app/commands/pages/cropLabelsSelection";
import type { PrintLayout, PrintOptions } from "@app/commands/pages/print/buildPrint";
import { print } from "@app/commands/pages/print/print";
import { posterSheetCount, printSheets } from "@app/commands/pages/print/printSheets";
import { allMarkupsHidden, recordsForExport } from "@app/drawings/exporting/hiddenMarkups";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useChosenPages, usePagePanelStore } from "@app/state/panel-stores/hooks";
import { PAGES_BUSY } from "@app/ui/menus/reasons";
import { Button } from "@app/widgets/button/Button";
import { ChosenSheets } from "@app/widgets/dialog-shell/ChosenSheets";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { CheckRow, Choice, RadioRow, Segments } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import type { Size } from "@quorvel/core/geometry/geometry";
import { useId, useState } from "react";

type Range = PrintOptions["range"];
/**
 * One page per sheet is a choice in the form but no layout for the command, which gets null for
 * it.
 */
type LayoutKind = PrintLayout["kind"] | "single";

const LONGEST_WATERMARK = 80;
const PAPERS = ["A4", "A3", "LETTER", "TABLOID"] as const;
const PAPER_NAMES = { A4: "A4", A3: "A3", LETTER: "Letter", TABLOID: "Tabloid" } as const;
const POSTER_SCALES = [1, 2, 3, 4, 6] as const;
/**
 * Two pages on each of the two sides.
 */
const PAGES_ON_BOOKLET_SHEET = 4;

/** Chooses what to print of the drawing, and how. */
export function PrintDialog() {
  const doc = useAppStore((state) => state.doc);
  const { busy, progress } = usePagePanelStore((state) => state);
  // The result is not used: the call makes the dialog render again when markups change, so that
  // the count below is taken anew.
  useAppStore(({ markups }) => markups);
  const markupCount = recordsForExport().records.length; // hidden ones stay off paper
  // Keeps the pages that were chosen when the dialog opened; a later change of the selection does
  // not disturb what is being typed.
  const [selected] = useState(useChosenPages());
  // A selection counts only from two pages on: with pages 2 and 3 chosen the dialog starts on
  // "pages" with both filled in, with one page it starts on "all" and an empty field.
  const typed = usePageRangeText(selected.length > 1 ? selected : []);
  const [range, setRange] = useState<Range>(selected.length > 1 ? "pages" : "all");
  // Asked once, at opening. If all markups are hidden then, the tick starts off and stays
  // disabled.
  const [mayShowMarkups] = useState(() => !allMarkupsHidden());
  const [markups, setMarkups] = useState(mayShowMarkups);
  const [comments, setComments] = useState(false);
  const [paperByPdf, setPaperByPdf] = useState(true);
  const [grayscale, setGrayscale] = useState(false);
  const [quality, setQuality] = useState<PrintOptions["quality"]>("normal");
  const [watermark, setWatermark] = useState("");
  const layout = useLayoutChoice();

  // Typed pages go along only when that range is chosen, so text left in the field has no effect
  // on the others.
  const choice = range === "pages" ? { range, pages: typed.pages } : { range };
  const pages = printPages(choice);
  // Page numbers count from one and the array from zero: page 3 reads index 2. Each number must
  // therefore exist in the drawing.
  const sizes = pages.map((page) => doc.pages[page - 1]!);
  // The comment list needs markups on paper. Its tick is kept when markups are switched off, but
  // the row disappears and false is sent.
  const hasComments = markups && markupCount > 0;
  // Paper by page size is offered only for single sheets of whole pages, as a booklet or poster
  // and the view on screen do not use this choice here.
  const isMixed = layout.value === null && range !== "view" && printSheets(sizes).mixed;
  const isOff = pages.length === 0 || busy !== null;
  // Both buttons send the same options and differ only in the download flag.
  const start = (download: boolean) =>
    void print({
      ...choice,
      ...{ markups, watermark, grayscale, quality, download, paperByPdf },
      comments: hasComments && comments,
      layout: layout.value,
    });

  return (
    <DialogShell
      title="Print"
      onClose={closePageDialog}
      holdsBackdrop={busy !== null}
      footer={
        <>
          <span className="fill" role="status">
            {busy !== null ? busyText(busy, progress) : sheetsText(sizes, layout.value, range)}
          </span>
          <Button disabled={isOff} onClick={() => start(true)}>
            Save as PDF
          </Button>
          <Button kind="primary" takesEnter disabled={isOff} onClick={() => start(false)}>
            Print
          </Button>
        </>
      }
    >
      <PagesToPrint range={range} setRange={setRange} typed={typed} />
      <fieldset>
        <legend>Include</legend>
        <CheckRow
          label={`Markups (${markupCount})`}
          value={markups}
          onChange={setMarkups}
          disabled={!mayShowMarkups}
          note={mayShowMarkups ? undefined : "All markups are hidden."}
        />
        {hasComments && <CheckRow label="Comment list after the drawings" value={comments} onChange={setComments} />}
        {isMixed && <CheckRow label="Choose paper by PDF page size" value={paperByPdf} onChange={setPaperByPdf} />}
        <div className="print-row">
          <CheckRow label="Grayscale" value={grayscale} onChange={setGrayscale} />
          {grayscale && (
            <Choice
              label="Quality"
              value={quality}
              onChange={setQuality}
              choices={[
                { value: "normal", label: "150 dpi" },
                { value: "high", label: "300 dpi" },
              ]}
            />
          )}
        </div>
      </fieldset>
      {layout.fields}
      <Field label="Watermark">
        <input
          className="input"
          value={watermark}
          maxLength={LONGEST_WATERMARK}
          placeholder="None"
          onChange={(event) => setWatermark(event.target.value)}
        />
      </Field>
    </DialogShell>
  );
}

interface PagesToPrintProps {
  readonly range: Range;
  readonly setRange: (range: Range) => void;
  readonly typed: ReturnType<typeof usePageRangeText>;
}

/**
 * Offers the ranges as one group of radios. The text field belongs to the last of them, and the
 * parsed pages come from the dialog, so the field, the list of chosen sheets and the print command
 * agree.
 */
function PagesToPrint({ range, setRange, typed }: PagesToPrintProps) {
  // An id of its own keeps the radios of this group, and the link between the last one and its
  // field, apart from others in the document.
  const group = useId();
  const page = useAppStore((state) => state.page);
  const view = useAppStore((state) => state.layout);
  const { text, setText, pages, count, labels } = typed;
  // Page numbers become labels: with pages 2 and 3 in view, indexes 1 and 2 are read, and the row
  // names both.
  const spread = spreadPages(page, count, view).map((shown) => labels[shown - 1]);
  const row = (value: Range, label: string, fieldId?: string) => (
    <RadioRow group={group} label={label} value={range === value} onChoose={() => setRange(value)} fieldId={fieldId} />
  );
  return (
    <fieldset>
      <legend>Pages</legend>
      {row("all", `All ${countText(count, "page")}`)}
      {row("current", spread.length > 1 ? `Pages ${spread.join(" and ")} (in view)` : `Page ${spread[0]}`)}
      {row("view", "What is on screen")}
      <div className="print-row">
        {row("pages", "Pages", `${group}-pages`)}
        <input
          id={`${group}-pages`}
          className="input"
          aria-label="Pages to print"
          aria-invalid={text.trim() !== "" && pages.length === 0}
          value={text}
          placeholder="1-3, 7"
          spellCheck={false}
          autoComplete="off"
          onClick={() => setRange("pages")} // who passes with Tab keeps what is chosen
          onChange={(event) => {
            // Typing chooses this range too, since a person may reach the field by Tab without a
            // click.
            setRange("pages");
            setText(event.target.value);
          }}
        />
      </div>
      {range === "pages" && <ChosenSheets pages={pages} />}
    </fieldset>
  );
}

/**
 * Holds the layout state and gives back both the value for printing and the fields that change it.
 * Binding, paper and scale each have their own state, so they survive a change to another layout
 * and back.
 */
function useLayoutChoice() {
  const [kind, setKind] = useState<LayoutKind>("single");
  const [binding, setBinding] = useState<"left" | "right">("left");
  const [paper, setPaper] = useState<(typeof PAPERS)[number]>("A4");
  const [scale, setScale] = useState<number>(2);
  // Only the settings of the chosen kind go into the value; a binding never travels with a poster.
  const value: PrintLayout | null =
    kind === "booklet" ? { kind, binding } : kind === "poster" ? { kind, paper, scale } : null;
  const fields = (
    <fieldset>
      <legend>Layout</legend>
      <Choice
        label="Print layout"
        value={kind}
        onChange={setKind}
        choices={[
          { value: "single", label: "One page per sheet" },
          { value: "booklet", label: "Booklet (2 up, both sides)" },
          { value: "poster", label: "Poster (tiled over sheets)" },
        ]}
      />
      {kind === "booklet" && (
        <div className="print-row">
          <span>Binding</span>
          <Segments
            label="Binding edge"
            value={binding}
            onChange={setBinding}
            choices={[
              { value: "left", label: "Left" },
              { value: "right", label: "Right" },
            ]}
          />
        </div>
      )}
      {kind === "poster" && (
        <div className="print-row">
          <span>Sheet and scale</span>
          <Choice
            label="Sheet"
            value={paper}
            onChange={setPaper}
            choices={PAPERS.map((id) => ({ value: id, label: PAPER_NAMES[id] }))}
          />
          <Choice
            label="Scale"
            value={scale}
            onChange={setScale}
            choices={POSTER_SCALES.map((times) => ({ value: times, label: `${times * 100}%` }))}
          />
        </div>
      )}
    </fieldset>
  );
  return { kind, value, fields };
}

/**
 * Another page command gets the general busy text. For printing, done counts finished pages, so 2
 * done of 8 reads "Preparing page 3 of 8"; before any progress is known there is no number.
 */
function busyText(busy: string, progress: { readonly done: number; readonly total: number } | null): string {
  if (busy !== "Print") return PAGES_BUSY;
  return progress ? `Preparing page ${progress.done + 1} of ${progress.total}` : "Preparing";
}

/**
 * Says what will come out of the printer. Single sheets match the pages one to one, a poster
 * depends on page sizes, paper and scale, and a booklet rounds up: 10 pages / 4 = 2.5, so 3
 * sheets.
 */
function sheetsText(pages: readonly Size[], layout: PrintLayout | null, range: Range): string {
  if (pages.length === 0) return "No pages chosen";
  if (!layout) return countText(pages.length, "sheet");
  // Has to come before the next case, which would count tiles for whole pages although only the
  // part on screen is printed.
  if (layout.kind === "poster" && range === "view") return "What is on screen, as a poster";
  if (layout.kind === "poster") return countText(posterSheetCount(pages, layout.paper, layout.scale), "sheet");
  return `${countText(Math.ceil(pages.length / PAGES_ON_BOOKLET_SHEET), "sheet")}, both sides`;
}
