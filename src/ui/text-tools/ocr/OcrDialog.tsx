/*
 * Shows the settings, progress and results of text recognition, with ocrStore as the state that
 * its parts share. The settings write each change straight into the store, and Run calls runOcr,
 * which takes no arguments from here. While there is no list of words, the body shows the progress
 * page by page. Once the store holds a list, ReviewList takes that place and the main button saves
 * words instead of starting a run.
 */
import "./ocr.css";
import { ocrPageList } from "@app/commands/ocr/ocrPages";
import { cancelOcr, OCR_LANGUAGES, runOcr } from "@app/commands/ocr/ocrRun";
import { type OcrLayout, type OcrPageProgress, type OcrPages, ocrStore } from "@app/commands/ocr/ocrStore";
import { countText } from "@app/model/wording";
import { useSheetLabels } from "@app/state/panel-stores/hooks";
import { useStore } from "@app/state/useStore";
import { SignedCheck, useSignedChangeGuard } from "@app/ui/document-tools/stamps/signedChangeGuard";
import { Button } from "@app/widgets/button/Button";
import { chosenSheetsText } from "@app/widgets/dialog-shell/chosenSheetsText";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { useNumberedRange } from "@app/widgets/dialog-shell/useNumberedRange";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { closeOcrDialog, dropOcrWords, pickOcrArea, saveReviewedWords } from "./openOcrDialog";
import { ReviewList } from "./ReviewList";
import { checkSavedTextSpelling } from "./savedText";

/**
 * The last two values bring up a further control in Settings: the range field for "pages", the
 * area button for "area".
 */
const PAGES: readonly { readonly value: OcrPages; readonly label: string }[] = [
  { value: "all", label: "All" },
  { value: "current", label: "Current page" },
  { value: "pages", label: "Pages..." },
  { value: "area", label: "Area of a page" },
];
const LAYOUTS: readonly { readonly value: OcrLayout; readonly label: string }[] = [
  { value: "auto", label: "Automatic" },
  { value: "document", label: "Text page" },
  { value: "drawing", label: "Drawing" },
];
/**
 * The cast makes each value a plain string, whatever narrower type the codes have.
 */
const LANGUAGES = OCR_LANGUAGES.map(({ code, label }) => ({ value: code as string, label }));

/** Reads the text of scanned pages. */
export function OcrDialog() {
  // Decides what Cancel does: during a run it calls cancelOcr, otherwise dropOcrWords. It also
  // disables the settings.
  const running = useStore(ocrStore, (state) => state.running);
  const error = useStore(ocrStore, (state) => state.error);
  // Null means that there is no list. An empty list still counts as one, so it shows the review
  // and the save button.
  const isListed = useStore(ocrStore, ({ listed }) => listed !== null);
  // Changes the wording of the save button and nothing else here; both wordings call
  // saveReviewedWords.
  const saved = useStore(ocrStore, (state) => state.saved);
  // One guard serves both SignedCheck and the buttons, so what is settled there decides whether
  // Run and the save button are blocked. Checking the saved text doesn't depend on it.
  const guard = useSignedChangeGuard();
  return (
    <DialogShell
      title="OCR"
      onClose={closeOcrDialog}
      holdsBackdrop={running || isListed}
      footer={
        <>
          <span className="fill" />
          <Button onClick={running ? cancelOcr : dropOcrWords}>Cancel</Button>
          {isListed ? (
            <Button kind="primary" busy={running} disabled={guard.blocked} onClick={() => void saveReviewedWords()}>
              {saved ? "Save corrections" : "Save text"}
            </Button>
          ) : (
            <>
              <Button
                disabled={running}
                help="Spell-check the text this file already carries, without reading the pictures again"
                onClick={() => void checkSavedTextSpelling()}
              >
                Check saved text
              </Button>
              <Button kind="primary" busy={running} disabled={guard.blocked} onClick={() => void runOcr()}>
                Run
              </Button>
            </>
          )}
        </>
      }
    >
      <div className="ocr-dialog">
        <SignedCheck guard={guard} />
        <Settings disabled={running} />
        {error && <Notice tone="error" text={error} />}
        {isListed ? <ReviewList /> : <PagesRead />}
      </div>
    </DialogShell>
  );
}

function RangeField({ disabled }: { readonly disabled: boolean }) {
  const spec = useStore(ocrStore, (state) => state.spec);
  const labels = useSheetLabels();
  // Worked out at every render from the typed text and the number of sheets, for the hint alone. A
  // result without "pages" leaves the hint out. Typing also clears the last error in the store.
  const chosen = ocrPageList("pages", { page: 1, pageCount: labels.length, typed: spec });
  return (
    <Field label="Range" hint={"pages" in chosen ? chosenSheetsText(chosen.pages, labels) : undefined}>
      <input
        className="input"
        placeholder="1-3, 5"
        disabled={disabled}
        spellCheck={false}
        autoComplete="off"
        {...useNumberedRange(spec, (typed) => ocrStore.set({ spec: typed, error: null }))}
      />
    </Field>
  );
}

/**
 * The choice of pages clears the last error along with its change; language, layout and word check
 * leave it standing.
 */
function Settings({ disabled }: { readonly disabled: boolean }) {
  const choice = useStore(ocrStore, (state) => state.choice);
  const area = useStore(ocrStore, (state) => state.area);
  const review = useStore(ocrStore, (state) => state.review);
  const lang = useStore(ocrStore, (state) => state.lang);
  const layout = useStore(ocrStore, (state) => state.layout);
  // The area's page counts from zero, so page 0 is shown as "Page 1".
  return (
    <>
      <div className="columns">
        <Field label="Pages">
          <Choice
            label="Pages"
            value={choice}
            choices={PAGES}
            disabled={disabled}
            onChange={(value) => ocrStore.set({ choice: value, error: null })}
          />
        </Field>
        {choice === "pages" && <RangeField disabled={disabled} />}
        {choice === "area" && (
          <div className="field">
            <span>Area</span>
            <span className="line">
              <Button disabled={disabled} onClick={() => void pickOcrArea()}>
                {area ? "Draw again" : "Draw area"}
              </Button>
              <span className="quiet">{area ? `Page ${area.page + 1}` : "None yet"}</span>
            </span>
          </div>
        )}
      </div>
      <div className="columns">
        <Field label="Language">
          <Choice
            label="Language"
            value={lang}
            choices={LANGUAGES}
            disabled={disabled}
            onChange={(value) => ocrStore.set({ lang: value })}
          />
        </Field>
        <Field label="Layout">
          <Choice
            label="Layout"
            value={layout}
            choices={LAYOUTS}
            disabled={disabled}
            onChange={(value) => ocrStore.set({ layout: value })}
          />
        </Field>
      </div>
      <CheckRow
        label="Check words"
        value={review}
        disabled={disabled}
        onChange={(value) => ocrStore.set({ review: value })}
      />
    </>
  );
}

/** How far the run is, page by page. */
function PagesRead() {
  const progress = useStore(ocrStore, (state) => state.progress);
  const running = useStore(ocrStore, (state) => state.running);
  // Before a first run there are no rows, and no empty list is drawn either.
  if (progress.length === 0) return null;
  // The summary appears from two pages on, since a single row already says everything. Its status
  // role lets screen readers announce changes. Unlike the area's page, the number in a row is
  // shown as it stands.
  return (
    <div>
      {progress.length > 1 && <p role="status">{summaryOf(progress, running)}</p>}
      <ul className="pages-read" aria-label="Pages">
        {progress.map((row) => (
          <li key={row.page}>
            <span>Page {row.page}</span>
            <span className="quiet">{stateText(row)}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Gives the count of pages read and, during a run, a guess at the time left.
 */
function summaryOf(progress: readonly OcrPageProgress[], running: boolean): string {
  const done = progress.filter(({ state }) => state === "done");
  const left = progress.length - done.length;
  const summary = `${done.length} of ${progress.length} pages read`;
  // Without a finished page there is no mean to reckon with, and the division below would be by
  // zero.
  if (!running || done.length === 0 || left === 0) return summary;
  // The mean time of the finished pages, times the pages left. With 3 of 10 done in 4000, 5000 and
  // 6000 ms, the mean is 5000 ms, and 7 pages left make 35 s.
  const seconds = ((done.reduce((sum, { ms = 0 }) => sum + ms, 0) / done.length) * left) / 1000;
  // From 60 seconds on in whole minutes, so 90 s becomes "2 min". Below that at least "1 s", as
  // anything under half a second would round to 0.
  const time = seconds >= 60 ? `${Math.round(seconds / 60)} min` : `${Math.max(1, Math.round(seconds))} s`;
  return `${summary}, about ${time} left`;
}

/**
 * The defaults stand in for figures that a row doesn't carry, so a finished page without them
 * reads as 0 words in 0.0 s.
 */
function stateText({ state, pct = 0, words = 0, ms = 0 }: OcrPageProgress): string {
  // There is no default case: with strict null checks, a state added to the type makes the
  // compiler complain here until it has a text.
  switch (state) {
    case "waiting":
      return "Waiting";
    case "reading":
      // No percentage is shown until there is progress above 0.
      return pct > 0 ? `Reading ${pct}%` : "Reading";
    case "done":
      // Milliseconds become seconds with one decimal: 1234 ms gives "1.2 s".
      return `${countText(words, "word")}, ${(ms / 1000).toFixed(1)} s`;
    case "failed":
      return "Failed";
    case "cancelled":
      return "Cancelled";
  }
}
