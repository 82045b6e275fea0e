import { findingSentence, type RedactionCheckResult } from "./redactionFindings";

export function checkReportText(result: RedactionCheckResult, name: string, time: Date): string {
  const { findings, limited, notSearched, pagesChecked, terms } = result;
  const lines = [
    `Redaction check for ${name}`,
    `Checked ${time.toISOString()}`,
    "",
    `Result: ${outcomeOf(result)}`,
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

/** The text report on A4 pages. */
export async function checkReportPdf(result: RedactionCheckResult, name: string, time: Date): Promise<Uint8Array> {
  const { PDFDocument, StandardFonts } = await import("@quorvel/pdf/library/pdfLibrary");
  const document = await PDFDocument.create();
  const font = await document.embedFont(StandardFonts.Helvetica);
  const lines = checkReportText(result, name, time).trimEnd().split("\n").flatMap(brokenLine);
  const perPage = Math.floor((TOP - BOTTOM) / LINE_HEIGHT) + 1;
  for (let first = 0; first < lines.length; first += perPage) {
    const page = document.addPage([595, 842]);
    for (const [index, line] of lines.slice(first, first + perPage).entries()) {
      page.drawText(line, { x: 50, y: TOP - index * LINE_HEIGHT, size: 10, font });
    }
  }
  return document.save();
}

function brokenLine(line: string): string[] {
  const shown = line.replace(/[^ -~\u00a0-\u00ff]/gu, "?");
  const pieces = [shown.slice(0, LINE_LENGTH)];
  for (let at = LINE_LENGTH; at < shown.length; at += LINE_LENGTH)
    pieces.push(`  ${shown.slice(at, at + LINE_LENGTH)}`);
  return pieces;
}
