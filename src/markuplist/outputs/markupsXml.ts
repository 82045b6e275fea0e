/*
 * Writes the listed markups as XML and has the text kept as a file. The export gathers the
 * records, adds what measured group members bring, builds the whole text in memory and shows a
 * message once the file is kept. Building the text needs no app state: it depends on the rows, the
 * name and the time it is given. Texts and attribute values pass through one escaping function.
 */
import { drawingBaseName, keepFile } from "@app/drawings/exporting/downloads";
import { recordsOnceRead } from "@app/drawings/exporting/hiddenMarkups";
import { contentsText } from "@app/drawings/exporting/summaries";
import type { MarkupMeasurement, MarkupRow } from "@app/model/markupRow";
import { groupTextsOf } from "@app/model/measuring/csvExport";
import { withMeasuredMembers } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import { inReportOrder } from "@quorvel/convert/summary/reportTexts";
import { escapeXmlValue } from "@quorvel/core/guardedXml";

const XML_TYPE = "application/vnd.quorvel.markups+xml;charset=utf-8";
const MAX_MARKUPS = 100_000;

/** Saves the markups as XML, without those that the view hides. */
export function exportMarkupsXml(): Promise<void> {
  // Failures are reported here and don't reach the caller as a rejection.
  return saveMarkupsXml().catch((error) => reportEngineFailure("Exporting markups", error));
}

async function saveMarkupsXml(): Promise<void> {
  if (sessionRefuses("saveCopy")) return;
  // Taken before the first wait, so that keepFile gets the drawing that was in front when the
  // export began.
  const drawing = frontDrawing();
  const { records, left } = await recordsOnceRead();
  const rows = withMeasuredMembers(records);
  const xml = markupsXml(rows, appStore.get().doc.name);
  // No message appears when the file wasn't kept.
  if (!(await keepFile(xml, `${drawingBaseName()} markups.xml`, XML_TYPE, drawing))) return;
  showToast(`Markups saved as XML.${contentsText(rows, left)}`);
}

export function markupsXml(markups: readonly MarkupRow[], drawingName: string, time = new Date()): string {
  // Sorting comes before the cut, so the markups beyond the limit are the last ones of the report.
  // The `count` attribute gives the number after the cut.
  const listed = inReportOrder(markups).slice(0, MAX_MARKUPS);
  const head = attributes({ document: drawingName, exported: time.toISOString(), count: String(listed.length) });
  const lines = ['<?xml version="1.0" encoding="UTF-8"?>', `<markups${head}>`, ...listed.flatMap(markupLines)];
  return `${lines.join("\n")}\n</markups>\n`;
}

function markupLines(markup: MarkupRow): string[] {
  const { page, kind, subject, author, created, contents, color, measurement } = markup;
  const comment = [contents, groupTextsOf(markup)].filter(Boolean).join("; ");
  // The keys become the element names and their order that of the elements, so renaming one
  // changes the file format.
  const texts = { subject, author, date: created, comment, colour: color };
  return [
    `  <markup${attributes({ page: String(page), type: MARKUP_TYPE_NAMES[kind] ?? kind })}>`,
    ...Object.entries(texts).map(([name, text]) => `    <${name}>${escaped(text)}</${name}>`),
    ...(measurement ? [measurementLine(measurement)] : []),
    "  </markup>",
  ];
}

function measurementLine({ kind, unit, scale, value }: MarkupMeasurement): string {
  // A value that isn't finite leaves the element empty, while its kind, unit and scale are still
  // written.
  const text = Number.isFinite(value) ? String(value) : "";
  return `    <measurement${attributes({ kind, unit, scale })}>${text}</measurement>`;
}

/**
 * Names are written as they are and must be valid in XML; only the values are escaped. Each
 * attribute brings its own leading space, so the result goes straight after the element's name.
 */
function attributes(values: { readonly [name: string]: string }): string {
  return Object.entries(values)
    .map(([name, value]) => ` ${name}="${escaped(value)}"`)
    .join("");
}

function escaped(text: string): string {
  // With the `u` flag the pattern matches only surrogates that stand alone, so a complete pair
  // such as an emoji stays. XML doesn't allow lone ones.
  const whole = text.replace(/\p{Surrogate}/gu, ""); // halves of characters
  return escapeXmlValue(whole).replaceAll("'", "&apos;");
}
