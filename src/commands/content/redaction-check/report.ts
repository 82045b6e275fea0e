import { findingSentence, type RedactionCheckResult } from "./redactionFindings";

interface ReportHead {
  /** That of the drawing. */
  readonly name: string;
  readonly time: Date;
  /** What the result doesn't say; "" for nothing. */
  readonly note: string;
}

export function checkReportText(result: RedactionCheckResult, { name, time, note }: ReportHead): string {
  const { findings, limited, notSearched, pagesChecked, terms } = result;
  const lines = [
    `Redaction check for ${name}`,
    `Checked ${time.toISOString()}`,
    "",
    `Result: ${outcomeOf(result)}`,
    ...(note ? [note] : []),
    `Pages checked: ${pagesChecked}. Strings looked for: ${terms}.`,
    ...(limited ? [`Limit: ${limited}.`] : []),
    ...(notSearched ? [`Not searched: ${notSearched}.`] : []),
    ...findings.map((finding) => `- ${findingSentence(finding)}`),
  ];
  return `${lines.join("\n")}\n`;
}

function outcomeOf({ passed, findings }: RedactionCheckResult): string {
  if (passed) return "passed. Nothing of the redacted content was found in the saved file.";
  if (findings.length === 0) return "not completed.";
  return `${findings.length} ${findings.length === 1 ? "finding" : "findings"}.`;
}

const LINE_LENGTH = 95;
const TOP = 800;
const BOTTOM = 50;
const LINE_HEIGHT = 14;

const LOOK = { size: 10, colour: [0, 0, 0] } as const;

/** The text report on A4 pages. */
export async function checkReportPdf(result: RedactionCheckResult, head: ReportHead): Promise<Uint8Array> {
  const [{ PDFDocument }, { ReportFonts, ReportPage }] = await Promise.all([
    import("@quorvel/pdf/library/pdfLibrary"),
    import("@quorvel/convert/summary/reportPages"),
  ]);
  const document = await PDFDocument.create();
  const text = checkReportText(result, head).trimEnd().split("\n");
  const fonts = await ReportFonts.for(document, text);
  const lines = text.flatMap((line) => brokenLine(fonts.drawable(line)));
  const perPage = Math.floor((TOP - BOTTOM) / LINE_HEIGHT) + 1;
  for (let first = 0; first < lines.length; first += perPage) {
    const page = new ReportPage(document.addPage([595, 842]), fonts);
    for (const [index, line] of lines.slice(first, first + perPage).entries()) {
      page.write(line, 50, TOP - index * LINE_HEIGHT, LOOK);
    }
    page.finish();
  }
  await fonts.finish();
  return document.save();
}

function brokenLine(shown: string): string[] {
  const pieces = [shown.slice(0, LINE_LENGTH)];
  for (let at = LINE_LENGTH; at < shown.length; at += LINE_LENGTH)
    pieces.push(`  ${shown.slice(at, at + LINE_LENGTH)}`);
  return pieces;
}
