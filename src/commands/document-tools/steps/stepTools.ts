/** What can be done to many files in a row: the steps, and the options that people choose for each. */
import { STAMP_POSITIONS } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { SANITISE_LABELS } from "../commands/sanitiseLabels";

export type StepValue = boolean | number | string;
export type StepOptions = Readonly<Record<string, StepValue>>;

/**
 * `key` names the option in a step and is how `Choices` finds the field. `min` and `max` bound a
 * number, and `choices` limits a select; on other types they stay unset.
 */
export interface StepField {
  readonly key: string;
  readonly label: string;
  readonly type: "bool" | "number" | "text" | "select";
  readonly min?: number;
  readonly max?: number;
  readonly choices?: readonly string[];
}

/**
 * A new kind needs an entry in `RUNS`, which the compiler asks for, and one in `STEP_TOOLS`, which
 * it doesn't.
 */
export type StepKind =
  "flatten" | "optimise" | "header" | "watermark" | "bates" | "replaceText" | "ocr" | "sanitise" | "pdfa" | "pdfx";

/**
 * `fields` and `defaults` share their keys, because `stepTool` makes both from the same pairs.
 */
export interface StepTool {
  readonly kind: StepKind;
  readonly label: string;
  readonly fields: readonly StepField[];
  readonly defaults: StepOptions;
}

export interface BatchStep {
  readonly kind: StepKind;
  /** All options of the kind. */
  readonly options: StepOptions;
}

/** A field with the value that it has at first. */
type FieldWithDefault = readonly [field: StepField, value: StepValue];

const bool = (key: string, label: string, value: boolean): FieldWithDefault => [{ key, label, type: "bool" }, value];
const text = (key: string, label: string, value = ""): FieldWithDefault => [{ key, label, type: "text" }, value];
/**
 * The first value has to be one of `choices`. No type checks that, and `Choices` falls back on it
 * without looking.
 */
const select = (key: string, label: string, choices: readonly string[], value: string): FieldWithDefault => [
  { key, label, type: "select", choices },
  value,
];
/**
 * The first value should lie within the range, or reading it gives the nearest end instead.
 */
const number = (key: string, label: string, [min, max]: readonly [number, number], value: number): FieldWithDefault => [
  { key, label, type: "number", min, max },
  value,
];

/** In points: the step has no field for it. */
export const BATES_SIZE = 10;
/** The part of each colour in a watermark. All other stamps are black: no step has a field for colours. */
export const WATERMARK_GREY = 0.5;

/**
 * One pair shared by all tools but OCR. It is off at first, so a signature is given up only when
 * somebody asks for it.
 */
const ALLOW_SIGNED = bool("allowSigned", "Allow signed files (signatures become invalid)", false);

/**
 * Splits the pairs in two: `bool("markups", "Markups", true)` gives a field with the key "markups"
 * and the default `{ markups: true }`. Keys must differ within a tool, since a later default would
 * overwrite an earlier one.
 */
function stepTool(kind: StepKind, label: string, entries: readonly FieldWithDefault[]): StepTool {
  return {
    kind,
    label,
    fields: entries.map(([field]) => field),
    defaults: Object.fromEntries(entries.map(([{ key }, value]) => [key, value])),
  };
}

/**
 * The steps in `runStep.ts` read these options by their key as a plain string, so a key renamed
 * here must be renamed there too; the compiler won't notice. Tools may use the same key with
 * different ranges or defaults: `size` starts at 10 for a header and at 72 for a watermark.
 */
export const STEP_TOOLS: readonly StepTool[] = [
  stepTool("flatten", "Flatten", [bool("markups", "Markups", true), bool("fields", "Form fields", true), ALLOW_SIGNED]),
  stepTool("optimise", "Optimise", [
    bool("images", "Reduce images", false),
    number("targetDpi", "Image resolution (dpi)", [36, 600], 150),
    number("jpegQuality", "Image quality (1 to 100)", [1, 100], 75),
    bool("subsetFonts", "Cut unused font glyphs", false),
    ALLOW_SIGNED,
  ]),
  stepTool("header", "Header and footer", [
    text("headerText", "Header text (top centre)"),
    text("footerText", "Footer text (bottom centre)", "Page <<1>> of <<n>>"),
    number("size", "Size (pt)", [4, 200], 10),
    select("logoPosition", "Logo position (picture chosen when running)", ["none", ...STAMP_POSITIONS], "none"),
    number("logoWidth", "Logo width (pt)", [8, 400], 90),
    ALLOW_SIGNED,
  ]),
  stepTool("watermark", "Watermark", [
    text("text", "Text", "DRAFT"),
    number("size", "Size (pt)", [4, 200], 72),
    number("opacity", "Opacity (0 to 1)", [0, 1], 0.3),
    number("rotation", "Rotation (degrees)", [-360, 360], 45),
    bool("behind", "Behind the drawing", false),
    ALLOW_SIGNED,
  ]),
  stepTool("bates", "Bates numbers", [
    text("prefix", "Prefix"),
    text("suffix", "Suffix"),
    number("start", "Start at", [0, 999_999_999], 1),
    number("digits", "Digits", [1, 15], 6),
    select("position", "Position", STAMP_POSITIONS, "bottom-right"),
    ALLOW_SIGNED,
  ]),
  stepTool("replaceText", "Change text", [
    text("find", "Find"),
    text("replace", "Replace with"),
    bool("caseSensitive", "Match case", false),
    ALLOW_SIGNED,
  ]),
  stepTool("ocr", "OCR", []),
  stepTool("sanitise", "Sanitise", [
    ...Object.entries(SANITISE_LABELS).map(([category, label]) => bool(category, label, true)),
    ALLOW_SIGNED,
  ]),
  stepTool("pdfa", "PDF/A", [select("part", "Part", ["2b", "3b"], "2b"), ALLOW_SIGNED]),
  stepTool("pdfx", "PDF/X and PDF/E", [select("part", "Standard", ["x1a", "x3", "x4", "e1"], "x4"), ALLOW_SIGNED]),
];

/**
 * Takes `unknown`, so a value that nobody has checked can be looked up; null means that there is
 * no such tool.
 */
export function toolByKind(kind: unknown): StepTool | null {
  return STEP_TOOLS.find((tool) => tool.kind === kind) ?? null;
}

/**
 * Given options win over the defaults: `{ part: "3b" }` for PDF/A becomes `{ part: "3b",
 * allowSigned: false }`. Values aren't checked until `Choices` reads them.
 */
export function newStep({ kind, defaults }: StepTool, options: StepOptions = {}): BatchStep {
  return { kind, options: { ...defaults, ...options } };
}
