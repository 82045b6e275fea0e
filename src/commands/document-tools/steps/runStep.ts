/** What each step does to the bytes of one file. */
import { countText } from "@app/model/wording";
import { clamp } from "@quorvel/core/geometry/numbers";
import { brokenRules, type PdfAPart } from "@quorvel/editing/pages/files/document-facts/checkReport";
import { isSignedFile, loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { PagesError } from "@quorvel/editing/pages/frame/pagesError";
import { addStamps } from "@quorvel/editing/pages/output/stamps/pageStamps";
import type { StampLook, StampPosition } from "@quorvel/editing/pages/output/stamps/stampSpec";
import type { PdfXResult } from "@quorvel/editing/pages/standards/pdfX";
import { type PdfXPart, standardName } from "@quorvel/editing/pages/standards/pdfXStandards";
import { newestWholeState } from "@quorvel/pdf/files/lostEnd";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { standardFonts } from "../commands/standardFonts";
import { inStandardsWorker } from "../standards/inStandardsWorker";
import { Cancelled } from "./cancelled";
import type { Logo } from "./logo";
import { MOST_OCR_PAGES, type OcrWatch, type PageOcrPool } from "./ocrPool";
import { BATES_SIZE, type BatchStep, type StepKind, type StepTool, toolByKind, WATERMARK_GREY } from "./stepTools";

/**
 * Only the header step reads `logo`, and only the OCR step reads `ocr` and `unstamped`.
 * `isCancelled` is taken out by the replacement, PDF/A and PDF/X steps, while OCR hands the whole
 * context on to `readFile` as its watch.
 */
export interface StepContext extends OcrWatch {
  readonly logo?: Logo | null;
  /**
   * Absent or null makes the OCR step skip the file with a note instead of failing.
   */
  readonly ocr?: Pick<PageOcrPool, "readFile"> | null;
  /** The file without the stamps of the steps just before, for reading its pages. */
  readonly unstamped?: Uint8Array;
}

export interface StepResult {
  readonly bytes: Uint8Array;
  /** Skipped: there was nothing to do. */
  readonly status: "done" | "skipped";
  readonly note: string;
}

/** Fails with a sentence when the file can't be changed as the step says. */
export function runStep({ kind, options }: BatchStep, bytes: Uint8Array, context: StepContext): Promise<StepResult> {
  // `kind` picks both the function and the tool whose defaults and ranges stand behind the
  // options. The `!` holds because `STEP_TOOLS` has an entry for each `StepKind`.
  return RUNS[kind](bytes, new Choices(toolByKind(kind)!, options), context);
}

/** The options of a step. What isn't of the right kind gives way to the default. */
class Choices {
  /**
   * Nothing is checked here. Each read checks its own key, so one bad option spoils neither the
   * others nor the run.
   */
  constructor(
    private readonly tool: StepTool,
    private readonly options: BatchStep["options"],
  ) {}

  /**
   * The string "true" isn't a boolean and gives the default. A key without a default reads as
   * false.
   */
  flag(key: string): boolean {
    const value = this.options[key];
    return typeof value === "boolean" ? value : this.tool.defaults[key] === true;
  }

  /**
   * The range is applied to the default as well. For the watermark's opacity, 5 becomes 1; for
   * `targetDpi`, the string "300" or NaN gives 150. A key needs a default, since
   * `Number(undefined)` is NaN.
   */
  number(key: string): number {
    const { min = -1e9, max = 1e9 } = this.#field(key) ?? {};
    const value = this.options[key];
    return clamp(
      typeof value === "number" && Number.isFinite(value) ? value : Number(this.tool.defaults[key]),
      min,
      max,
    );
  }

  /**
   * A select accepts only its listed choices: "9z" as the PDF/A part gives "2b". A free text field
   * has no choices, so any string passes, the empty one too. The cast to `Text` is unchecked, so
   * the caller's type has to agree with the field's choices.
   */
  text<Text extends string>(key: string): Text {
    const value = this.options[key];
    const choices = this.#field(key)?.choices;
    const isKnown = typeof value === "string" && (!choices || choices.includes(value));
    return (isKnown ? value : String(this.tool.defaults[key])) as Text;
  }

  /**
   * As a getter it lets a `Choices` be handed over where options with `allowSigned` are wanted, as
   * the watermark and Bates steps do. It sits on the prototype, so destructuring finds it but
   * spreading a `Choices` would lose it.
   */
  get allowSigned(): boolean {
    return this.flag("allowSigned");
  }

  #field(key: string) {
    return this.tool.fields.find((field) => field.key === key);
  }
}

type Run = (bytes: Uint8Array, choices: Choices, context: StepContext) => Promise<StepResult>;

const MARGINS = { top: 36, bottom: 36, left: 36, right: 36 };

/**
 * One grey for all three colour parts keeps the stamp neutral; left out, it is opaque black. The
 * size comes from the step's own `size` field, which Bates lacks, so that step builds its look
 * itself.
 */
function stampLook(choices: Choices, grey = 0, opacity = 1): StampLook {
  return { font: "Helvetica", size: choices.number("size"), colour: [grey, grey, grey], opacity };
}

/**
 * Flattens once, and a second time only if items were left and `withLooks` gave back a different
 * file. The second pass starts from the original with looks added, not from the first result, so
 * its counts stand for the whole file and replace the first ones.
 */
const flatten: Run = async (before, choices) => {
  const [{ flattenPdf }, { withLooks }] = await Promise.all([
    import("@quorvel/editing/pages/output/flatten/flatten"),
    import("./withLooks"),
  ]);
  const { allowSigned } = choices;
  const options = { markups: choices.flag("markups"), fields: choices.flag("fields"), allowSigned, keepsHidden: true };
  let flat = await flattenPdf(before, options);
  const seen = flat.left > 0 ? await withLooks(before) : before;
  // Compared by identity: the same array back means there is nothing new to draw, and the first
  // result stands.
  if (seen !== before) flat = await flattenPdf(seen, options);
  const { bytes, drawn, dropped, pages, left } = flat;
  const unseen = left > 0 ? `; ${countText(left, "item")} could not be drawn and stayed` : "";
  // Items that were dropped but not drawn still make the step "done", although the note counts
  // just the drawn ones. When both are 0, the given bytes go back, not the rewritten ones.
  if (drawn === 0 && dropped === 0) return { bytes: before, status: "skipped", note: `Nothing to flatten${unseen}` };
  return {
    bytes,
    status: "done",
    note: `Flattened ${countText(drawn, "item")} on ${countText(pages, "page")}${unseen}`,
  };
};

const optimise: Run = async (before, choices) => {
  const { optimisePdf } = await import("@quorvel/editing/pages/size/optimise");
  // Either false or the settings. Spreading false adds no key, so `optimisePdf` is given `images`
  // and `subsetFonts` only when they are switched on.
  const images = choices.flag("images") && {
    targetDpi: choices.number("targetDpi"),
    jpegQuality: choices.number("jpegQuality"),
  };
  const { bytes, report } = await optimisePdf(before, {
    allowSigned: choices.allowSigned,
    ...(images && { images }),
    ...(choices.flag("subsetFonts") && { subsetFonts: true }),
  });
  return { bytes, status: "done", note: `Optimised, ${report.before} to ${report.after} bytes` };
};

/**
 * Text goes on first and the logo is stamped on the result of that, so `bytes` has to be carried
 * from one to the other.
 */
const header: Run = async (before, choices, { logo }) => {
  const { allowSigned } = choices;
  // An empty text leaves its key out. With both empty, `addStamps` isn't called at all.
  const texts = {
    ...(choices.text("headerText") && { "top-centre": choices.text("headerText") }),
    ...(choices.text("footerText") && { "bottom-centre": choices.text("footerText") }),
  };
  const notes: string[] = [];
  let bytes = before;
  if (Object.keys(texts).length > 0) {
    const spec = { kind: "Header", texts, look: stampLook(choices), margins: MARGINS } as const;
    bytes = await addStamps(bytes, spec, { allowSigned });
    notes.push("Header and footer added");
  }
  const position = choices.text("logoPosition");
  // A missing picture doesn't fail the step. With a footer set, the note becomes "Header and
  // footer added; No logo picture chosen" and the status stays "done".
  if (position !== "none" && !logo) notes.push("No logo picture chosen");
  if (position !== "none" && logo) {
    const { stampLogo } = await import("./logo");
    const stamped = await stampLogo(bytes, logo, { position, width: choices.number("logoWidth"), allowSigned });
    bytes = stamped.bytes;
    notes.push(`Logo on ${countText(stamped.pages, "page")}`);
  }
  // Still the given array means that neither stamping replaced it. The first note then gives the
  // reason, if there is one.
  if (bytes === before) return { bytes, status: "skipped", note: notes[0] ?? "No Header and footer text set" };
  return { bytes, status: "done", note: notes.join("; ") };
};

const watermark: Run = async (before, choices) => {
  const text = choices.text("text");
  if (!text) return { bytes: before, status: "skipped", note: "No Watermark text set" };
  const look = stampLook(choices, WATERMARK_GREY, choices.number("opacity"));
  const placed = { rotation: choices.number("rotation"), behind: choices.flag("behind") };
  // `choices` itself serves as the options here, through its `allowSigned` getter.
  const bytes = await addStamps(before, { kind: "Watermark", text, look, ...placed }, choices);
  return { bytes, status: "done", note: "Watermark added" };
};

const bates: Run = async (before, choices) => {
  // The fields allow fractions, but numbering needs whole numbers: a start of 2.5 becomes 3. The
  // ranges end on whole numbers, so rounding after the clamp can't leave them.
  const numbering = {
    prefix: choices.text("prefix"),
    suffix: choices.text("suffix"),
    start: Math.round(choices.number("start")),
    digits: Math.round(choices.number("digits")),
  };
  const look = { font: "Helvetica", size: BATES_SIZE };
  const place = { position: choices.text<StampPosition>("position"), margins: MARGINS };
  const bytes = await addStamps(before, { kind: "Bates", ...numbering, ...place, look }, choices);
  return { bytes, status: "done", note: "Bates numbers added" };
};

const replace: Run = async (before, choices, { isCancelled }) => {
  const find = choices.text("find");
  // Only `find` has to be set. An empty `replace` goes through as it is.
  if (!find) return { bytes: before, status: "skipped", note: "No text to find" };
  const { replacedText, replaceText } = await import("./textReplacement");
  const { allowSigned } = choices;
  const change = { find, replace: choices.text("replace"), caseSensitive: choices.flag("caseSensitive"), allowSigned };
  const result = await replaceText(before, change, isCancelled);
  // Matches that were found but not changed count as "skipped"; the note still tells how many
  // there were.
  return { bytes: result.bytes, status: result.changed > 0 ? "done" : "skipped", note: replacedText(result) };
};

/**
 * The OCR step has no `allowSigned` field, so a signed file is skipped there whatever the other
 * steps allow.
 */
const SIGNED = "This drawing is signed. Changing it would invalidate the signature, so it was left as it is.";

/**
 * Recognises the pages first, then opens the file and writes the words into it. Until something
 * has been written, each way out returns the given bytes.
 */
const ocr: Run = async (before, _, context) => {
  const skipped = (note: string): StepResult => ({ bytes: before, status: "skipped", note });
  if (!context.ocr) return skipped("OCR needs the browser");
  if (await isSignedFile(before)) return skipped(SIGNED);
  // Pages are read without the stamps of earlier steps, which could otherwise pass for text of the
  // page. The words are written into `before`, so both files need the same pages in the same
  // order.
  const { found, hadText, read, pages } = await context.ocr.readFile(context.unstamped ?? before, context);
  const isWhole = pages <= MOST_OCR_PAGES;
  const rest = isWhole ? "" : `; only the first ${MOST_OCR_PAGES} of ${pages} pages were looked at`;
  // Nothing read has two meanings: if all pages were looked at, they all had text already; if the
  // limit cut the file short, that can't be claimed.
  if (read === 0) {
    return skipped(isWhole ? `Every page already has text (${countText(pages, "page")})` : `No page to read${rest}`);
  }
  const { ocrLayerFont, wordsToAdd, writeOcrTextLayer } = await import("@quorvel/text/ocr/textLayer");
  // The stamped file is opened here, not `unstamped`, or the stamps of earlier steps would be lost
  // on saving.
  const document = await loadPdf(before);
  const font = ocrLayerFont(document);
  let words = 0;
  for (const [page, onPage] of found) {
    // Counts what was written, not what was recognised. If it stays 0, the opened document is
    // dropped unsaved.
    words += writeOcrTextLayer(document, page, wordsToAdd(document, page, onPage), font);
  }
  if (words === 0) return skipped(`No words found on ${countText(read, "page")}${rest}`);
  const had = hadText > 0 ? `; ${hadText} already had text` : "";
  const note = `Read ${read} of ${countText(pages, "page")}, ${countText(words, "word")}${had}${rest}`;
  return { bytes: await savePdf(document), status: "done", note };
};

const sanitise: Run = async (before, choices) => {
  const [{ SANITISE_CATEGORIES, sanitise: clean }, { hiddenContentRemover }, { jpegCodec }, { partialCheckText }] =
    await Promise.all([
      import("@quorvel/editing/pages/hidden-information/sanitise/sanitise"),
      import("@quorvel/editing/content/clean-up/croppedPages"),
      import("../../content/contentHandle"),
      import("../commands/sanitising"),
    ]);
  // The categories double as option keys, whose fields are made from `SANITISE_LABELS`. One
  // without a label there has no default and stays off.
  const chosen = Object.fromEntries(SANITISE_CATEGORIES.map((category) => [category, choices.flag(category)]));
  const options = { ...chosen, allowSigned: choices.allowSigned, geometry: hiddenContentRemover(jpegCodec) };
  const { bytes, removed, unread = 0, partial } = await clean(before, options);
  // `removed` holds a count for each category, so 2 and 3 make 5 items.
  const count = Object.values(removed).reduce((sum, items) => sum + items, 0);
  const note = count > 0 ? `Sanitised, ${countText(count, "item")} removed` : "Sanitised, nothing found to remove";
  const left = unread > 0 ? `; ${countText(unread, "part")} could not be read and stayed` : "";
  return { bytes, status: "done", note: `${note}${left}${partial ? `; ${partialCheckText(partial)}` : ""}` };
};

/**
 * A refused file with five broken rules names the first three, so the message stays short enough
 * for a report.
 */
const SHOWN_REASONS = 3;

const pdfa: Run = async (before, choices, { isCancelled }) => {
  const part = choices.text<PdfAPart>("part");
  const options = { part, allowSigned: choices.allowSigned, fonts: await standardFonts() };
  // The fonts are fetched before the watch begins, so a cancel during that time is noticed by the
  // first look in `untilCancelled`.
  const made = await untilCancelled(isCancelled, (signal) => inStandardsWorker("toPdfA", before, options, signal));
  // No `bytes` means the conversion was refused. That is thrown, not reported as "skipped".
  if (!("bytes" in made)) throw notMade(`PDF/A-${part}`, brokenRules(made.report.rules));
  return { bytes: made.bytes, status: "done", note: `Converted to PDF/A-${part}` };
};

const pdfx: Run = async (before, choices, { isCancelled }) => {
  const part = choices.text<PdfXPart>("part");
  const { pressProfile } = await import("../commands/pressProfile");
  // PDF/E ("e1") is converted without a press profile; the other parts wait for one.
  const profile = part === "e1" ? undefined : await pressProfile();
  const options = { part, allowSigned: choices.allowSigned, profile, fonts: await standardFonts() };
  const made = await untilCancelled(isCancelled, (signal) => inStandardsWorker("toPdfX", before, options, signal));
  const name = standardName(part);
  // What can be mended isn't why it was refused.
  if (!("bytes" in made)) throw notMade(name, brokenRules(made.report.rules.filter(({ fixable }) => !fixable)));
  // Here bytes do exist, but the converted file doesn't pass. They are dropped, and the reasons
  // come from the check of the result.
  if (!made.report.pass) throw notMade(name, brokenPressRules(made));
  return { bytes: made.bytes, status: "done", note: `Converted to ${name}` };
};

/** One text for each rule that a converted file still breaks. */
function brokenPressRules({ check, report }: Pick<PdfXResult, "check" | "report">): string[] {
  // Failures found in the converted file come first, such as "Fonts: A, B" for a rule labelled
  // Fonts with two details. Without a check, or when it found none, the report's rules are used.
  const found = check?.rules.filter(({ pass }) => !pass) ?? [];
  return found.length > 0
    ? found.map(({ label, detail }) => `${label}: ${detail.join(", ")}`)
    : brokenRules(report.rules);
}

const notMade = (standard: string, reasons: readonly string[]) =>
  new Error(`Cannot be made ${standard}: ${reasons.slice(0, SHOWN_REASONS).join("; ")}`);

/**
 * `isCancelled` can only be asked, not listened to. A cancel may therefore go unnoticed for about
 * this long.
 */
const LOOK_FOR_CANCEL_MS = 200;

/** Stops work that goes on beside the page soon after the person has cancelled the run. */
async function untilCancelled<Result>(
  isCancelled: () => boolean,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const stop = new AbortController();
  // `Cancelled` becomes the signal's reason, so callers can tell it from a failed conversion.
  // Aborting again on a later tick changes nothing.
  const look = () => isCancelled() && stop.abort(new Cancelled());
  // A run that was already cancelled hands `work` an aborted signal, without waiting for the first
  // tick.
  look();
  const timer = setInterval(look, LOOK_FOR_CANCEL_MS);
  try {
    // The `await` matters: without it `finally` would clear the timer as soon as the work had
    // begun, and no later cancel would be seen.
    return await work(stop.signal);
  } finally {
    clearInterval(timer);
  }
}

/**
 * The `Record` type makes the compiler ask for a function when a kind is added to `StepKind`.
 */
const RUNS: Readonly<Record<StepKind, Run>> = {
  flatten,
  optimise,
  header,
  watermark,
  bates,
  replaceText: replace,
  ocr,
  sanitise,
  pdfa,
  pdfx,
};

interface SeenFile {
  /** Without an update that broke off at its end. */
  readonly bytes: Uint8Array;
  readonly pages: number;
  readonly isDamaged: boolean;
}

/**
 * How many pages can be read of a file, which shows whether anything can be done with it. A damaged one may have had more, or
 * show them once it is mended. Fails with a sentence for the report when the file is protected.
 */
export async function lookAtFile(given: Uint8Array): Promise<SeenFile> {
  // Reading goes on with the part up to the last whole state, and the caller gets those bytes back
  // rather than the given ones.
  const bytes = newestWholeState(given);
  try {
    const pages = (await loadPdf(bytes)).getPageCount();
    // Compares what follows the whole state. No tail or a blank one is fine; with 1000 bytes given
    // and 900 whole, any other character in the last 100 marks the file as cut off.
    const isCutOff = !given.subarray(bytes.length).every(isWhitespace);
    return { bytes, pages, isDamaged: isCutOff || PdfObjects.open(bytes).disputed.get(0) !== undefined };
  } catch (error) {
    // Protection shows either in the code of the loading error or, if loading failed with another
    // error, in what the object reader says.
    const isProtected = (error instanceof PagesError && error.code === "encrypted") || PdfObjects.open(bytes).encrypted;
    if (isProtected) throw new Error(PROTECTED, { cause: error });
    // Other failures aren't thrown: 0 pages tells the caller that nothing could be read.
    return { bytes, pages: 0, isDamaged: true };
  }
}

const PROTECTED = "Password protected: save an unprotected copy first";
