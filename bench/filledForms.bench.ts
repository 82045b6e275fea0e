import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { hasFieldFlag } from "@quorvel/forms/fields/fieldFlags";
import { decodedText, type FileField, fileFields, inherited, numberIn } from "@quorvel/forms/fields/writing/fileFields";
import { type FilledField, fillFields } from "@quorvel/forms/fields/writing/fillFields";
import { loadPdfAsIs, PDFArray, PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import type { Result } from "./timing";

/** Flags of a widget that isn't on the screen. */
const NOT_SHOWN = 2 | 32;
const folder = mkdtempSync(join(tmpdir(), "quorvel-forms-"));
const FILE = join(folder, "form.pdf");

/**
 * Fills in every field of the forms in a folder, and counts those in which other programs find a fault or read other
 * answers: `npm run bench filledForms FOLDER`. It needs qpdf and mutool.
 */
export async function run(source = "samples"): Promise<Result | []> {
  let forms = 0;
  let faulty = 0;
  for (const name of readdirSync(source).filter((one) => one.endsWith(".pdf"))) {
    const fault = await tryForm(join(source, name)).catch((error: unknown) => String(error));
    if (fault === null) continue;
    forms++;
    if (!fault) continue;
    faulty++;
    console.error(`${name}: ${fault}`);
  }
  rmSync(folder, { recursive: true });
  if (forms === 0) {
    console.error("Left out: it takes a folder with forms.");
    return [];
  }
  return { name: "Filled-in forms that others read otherwise", ours: faulty, reference: forms, unit: "forms" };
}

/** What is wrong with it; empty when nothing is, null for a file without a form. */
async function tryForm(path: string): Promise<string | null> {
  // Without its encryption, as the application has it.
  const isRead = spawnSync("qpdf", ["--decrypt", path, FILE]).status !== 2;
  const before = isRead ? new Uint8Array(readFileSync(FILE)) : null;
  const document = before && (await loadPdfAsIs(before).catch(() => null));
  if (!before || !document) return null;
  const answers = new Map<string, FilledField>();
  const shown: string[] = [];
  for (const [name, [field]] of fileFields(document)) {
    const answer = answerFor(document, field, answers.size);
    if (!answer) continue;
    answers.set(name, answer);
    if (isShown(document, field)) shown.push(answer.display);
  }
  if (answers.size === 0) return null;

  const { bytes, missing } = await fillFields(before, answers);
  writeFileSync(FILE, bytes);
  if (missing.length > 0) return `has no place for ${missing.join(", ")}`;
  if (spawnSync("qpdf", ["--check", FILE]).status === 2) return "qpdf finds errors";
  const values = valuesByQpdf();
  const others = [...answers].filter(([name, { value }]) => values.has(name) && values.get(name) !== value);
  if (others.length > 0) return `qpdf reads ${others.map(([name]) => `"${values.get(name)}" in ${name}`).join(", ")}`;
  const text = ask("mutool", "draw", "-F", "txt", FILE).replace(/\s/g, "");
  const unseen = shown.filter((answer) => !text.includes(answer.replace(/\s/g, "")));
  return unseen.length > 0 ? `mutool doesn't show ${unseen.join(", ")}` : "";
}

/** None of a form that qpdf can't list: some damaged ones end it. */
function valuesByQpdf(): ReadonlyMap<string, string> {
  const told = ask("qpdf", "--json", "--json-key=acroform", FILE);
  if (!told.trimEnd().endsWith("}\n}")) return new Map();
  const fields: Readonly<Record<string, unknown>>[] = JSON.parse(told).acroform.fields;
  return new Map(fields.map(({ fullname, value }) => [String(fullname), String(value).replace(/^u:|^\//, "")]));
}

function ask(program: string, ...options: readonly string[]): string {
  return spawnSync(program, options, { encoding: "utf8", maxBuffer: 1e9 }).stdout;
}

/** Null for a field that isn't filled in. */
function answerFor(document: PDFDocument, field: FileField, number: number): FilledField | null {
  const entry = (key: string) => inherited(document, field, key);
  const flags = numberIn(entry("Ff")) ?? 0;
  const answer = (value: string, display = value) => ({ value, display });
  if (hasFieldFlag(flags, "readOnly")) return null;
  switch (entry("FT")) {
    case PDFName.of("Tx"):
      return hasFieldFlag(flags, "password") ? null : answer(`Q${number}`.slice(0, numberIn(entry("MaxLen")) ?? 99));
    case PDFName.of("Ch"): {
      const options = entry("Opt");
      const last = options instanceof PDFArray ? options.lookup(options.size() - 1) : undefined;
      const [value, text] = last instanceof PDFArray ? [last.lookup(0), last.lookup(1)] : [last, last];
      return last ? answer(decodedText(value) ?? "", decodedText(text) ?? "") : null;
    }
    case PDFName.of("Btn"): {
      const state = hasFieldFlag(flags, "pushbutton") ? null : onState(field);
      return state ? answer(state, "") : null;
    }
    default:
      return null;
  }
}

function onState({ widgets }: FileField): string | null {
  const looks = widgets[0]?.dict.lookup(PDFName.of("AP"));
  const states = looks instanceof PDFDict ? looks.lookup(PDFName.of("N")) : undefined;
  const names = states instanceof PDFDict ? states.keys().map((key) => key.decodeText()) : [];
  return names.find((name) => name !== "Off") ?? null;
}

function isShown(document: PDFDocument, { widgets }: FileField): boolean {
  return widgets.some((widget) => {
    const flags = numberIn(widget.dict.lookup(PDFName.of("F"))) ?? 0;
    return widget.page !== null && (flags & NOT_SHOWN) === 0 && inherited(document, widget, "Rect") !== undefined;
  });
}
