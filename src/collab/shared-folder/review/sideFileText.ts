import { type Refusal, refuse } from "@app/model/refusal";
import { XFDF_ELEMENTS } from "@quorvel/annotations/xfdf/reader/vocabulary";
import { escapeXmlValue, localName } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { attributeIn, elementOf, unescaped, withAttributes } from "../markupText";
import type { ReviewerLayer } from "../mergeLayers";
import { type PageOrder, readPageOrder } from "./commonPages";
import { readSheetPlaces, savedPlaces, type ToldSheets } from "./folderPlaces";
import { type MeasuresNews, readMeasuresNews } from "./sharedMeasures";
import { readIssues, savedIssues } from "./sheetIssues";
import type { SharedVersion } from "./versions";

/**
 * A person's markups as an XFDF document, with one markup on each line:
 *
 *     <quorvel-writer id="…" name="…"/>               whose file it is
 *     <quorvel-columns>…</quorvel-columns>            the owner's columns, which the markups have values for
 *     <quorvel-page-measures>…</quorvel-page-measures> the scales and viewports that the owner has set
 *     <quorvel-page-order>…</quorvel-page-order>      the pages by which all of this is counted
 *     <quorvel-sheet-places>…</quorvel-sheet-places>  how those were stored on which all of this is placed
 *     <quorvel-sheet-issues>…</quorvel-sheet-issues>  where those places are on sheets that have replaced them
 *     <annots> … </annots>                            markups, under the owner's name
 *     <delete> … </delete>                            deletions
 *     <quorvel-versions> … </quorvel-versions>        what else is known of their versions
 */

export const MAX_SIDE_BYTES = 2 * 2 ** 20;
export const MAX_SIDE_ENTRIES = 5000;
/** In characters, with all that is added to the markup. */
const MAX_SIDE_LINE = 65_536;
/** The last millisecond that a date can tell. Whatever a file says, there is room for newer versions. */
const MAX_TIME = 8.64e15;

const HEAD = [
  '<?xml version="1.0" encoding="UTF-8"?>',
  '<xfdf xmlns="http://ns.adobe.com/xfdf/" xml:space="preserve">',
];
const END = "</xfdf>";
const ELEMENT = /^<[A-Za-z][\w-]*/;
const BESIDE =
  /^<(quorvel-columns|quorvel-page-measures|quorvel-page-order|quorvel-sheet-places|quorvel-sheet-issues)>([^<]*)<\/\1>$/;
const DELETION = /^<id qv-modified="(\d{1,16})">([^<]{1,512})<\/id>$/;
const ENCODER = new TextEncoder();

/** What the owner has beside the markups. */
export interface SideElements extends ToldSheets {
  readonly columns: string | null;
  readonly measures: readonly MeasuresNews[];
  /** Empty where it isn't told. */
  readonly pages: PageOrder;
}

export const NOTHING_BESIDE: SideElements = { columns: null, measures: [], pages: [], places: [], issues: new Map() };

export interface SideFile extends SideElements {
  readonly ok: true;
  /** Tells its owner from others of the same name; empty when it doesn't say. */
  readonly writer: string;
  readonly layer: ReviewerLayer<SharedVersion>;
}

export function writeSideFile(
  owner: string,
  entries: readonly SharedVersion[],
  writer = "",
  beside = NOTHING_BESIDE,
): { readonly ok: true; readonly text: string } | Refusal {
  if (entries.length > MAX_SIDE_ENTRIES) {
    return refuse(`Too many markups for one side file (${entries.length}; at most ${MAX_SIDE_ENTRIES}).`);
  }
  const markups = entries.filter(({ deleted }) => !deleted);
  const lines = markups.map((entry) => markupLine(owner, entry));
  if (!lines.every((line) => ELEMENT.test(line))) return refuse("A markup is not an XFDF element.");
  const long = lines.find((line) => line.length > MAX_SIDE_LINE);
  if (long !== undefined) return refuse(`A markup is too large to share (${long.length} bytes).`);
  const deletions = entries.filter(({ deleted }) => deleted);
  const versions = entries.flatMap((entry) => versionLine(owner, entry) ?? []);
  const { columns, measures, pages, places, issues } = beside;
  const text = [
    ...HEAD,
    ...(writer ? [`<quorvel-writer id="${escapeXmlValue(writer)}" name="${escapeXmlValue(owner)}"/>`] : []),
    ...(columns === null ? [] : [besideLine("quorvel-columns", columns)]),
    ...(measures.length === 0 ? [] : [besideLine("quorvel-page-measures", JSON.stringify(measures))]),
    ...(pages.length === 0 ? [] : [besideLine("quorvel-page-order", pages.join(" "))]),
    ...(places.some(Boolean) ? [besideLine("quorvel-sheet-places", JSON.stringify(savedPlaces(places)))] : []),
    ...(issues.size > 0 ? [besideLine("quorvel-sheet-issues", savedIssues(issues))] : []),
    ...["<annots>", ...lines, "</annots>"],
    ...["<delete>", ...deletions.map(deletionLine), "</delete>"],
    ...(versions.length > 0 ? ["<quorvel-versions>", ...versions, "</quorvel-versions>"] : []),
    `${END}\n`,
  ].join("\n");
  const bytes = ENCODER.encode(text).length;
  // The markups matter more to the others.
  if (bytes > MAX_SIDE_BYTES && (columns !== null || measures.length > 0)) {
    return writeSideFile(owner, entries, writer, { ...NOTHING_BESIDE, pages, places, issues });
  }
  return bytes > MAX_SIDE_BYTES
    ? refuse(`The side file would be ${bytes} bytes; at most ${MAX_SIDE_BYTES}.`)
    : { ok: true, text };
}

function besideLine(name: string, text: string): string {
  return `<${name}>${escapeXmlValue(text)}</${name}>`;
}

/** Whether a markup fits into a side file, which takes it only as one line. */
export function fitsIntoSideFile(owner: string, entry: SharedVersion): boolean {
  return entry.deleted || markupLine(owner, entry).length <= MAX_SIDE_LINE;
}

function markupLine(owner: string, { id, modified, payload }: SharedVersion): string {
  const line = payload.replace(/\r?\n/g, "&#10;");
  return withAttributes(line, { name: id, title: owner, "qv-modified": String(Math.round(modified)) });
}

function deletionLine({ id, modified }: SharedVersion): string {
  return `<id qv-modified="${Math.round(modified)}">${escapeXmlValue(id)}</id>`;
}

/** The markup's own author where that isn't the file's owner, who made this version, where it is from, and what it replaced. */
function versionLine(owner: string, entry: SharedVersion): string | null {
  const { id, author, payload, deleted, replaced, isFromFile } = entry;
  const title = deleted ? owner : (attributeIn(payload, "title") ?? "");
  const attributes = {
    name: id,
    ...(title !== owner && { title }),
    ...(author !== owner && { by: author }),
    ...(isFromFile && { from: "file" }),
    ...(replaced.length > 0 && { replaced: replaced.join(" ") }),
  };
  return Object.keys(attributes).length > 1 ? withAttributes("<version/>", attributes) : null;
}

export const UNFINISHED = "not complete yet";

/** Whose file it is, also if it ends too early. */
export function ownerOfSideFile(text: string, fileAuthor: string): string {
  const [line = ""] = /^<quorvel-writer [^>\n]*>/m.exec(text) ?? [];
  return attributeIn(line, "name") || fileAuthor;
}

/** Damaged lines are left out one by one. A file that isn't whole is refused: more of it may be on its way. */
export function readSideFile(text: string, fileAuthor: string): SideFile | Refusal {
  if (ENCODER.encode(text).length > MAX_SIDE_BYTES) return refuse("over the size cap");
  if (!text.trimEnd().endsWith(END)) return refuse(UNFINISHED);
  const lines = text.split("\n").map((line) => line.trim());
  const entries = new Map<string, SharedVersion>();
  const details = new Map<string, string>();
  let writer = "";
  let author = fileAuthor;
  const beside = new Map<string, string>();
  let section = "";
  for (const line of lines) {
    const mark = /^<(\/?)(annots|delete|quorvel-versions)>$/.exec(line);
    if (mark) section = mark[1] ? "" : mark[2]!;
    else if (line === "") continue;
    else if (line.startsWith("<quorvel-writer ") && section === "") {
      writer = attributeIn(line, "id") ?? "";
      author = attributeIn(line, "name") || fileAuthor;
    } else if (section === "") {
      const [, name, content] = BESIDE.exec(line) ?? [];
      if (name !== undefined && !beside.has(name)) beside.set(name, unescaped(content));
    } else if (section === "quorvel-versions") details.set(attributeIn(line, "name") ?? "", line);
    else if (entries.size >= MAX_SIDE_ENTRIES) return refuse(`more than ${MAX_SIDE_ENTRIES} markups`);
    else if (line.length <= MAX_SIDE_LINE) {
      const entry = section === "annots" ? readMarkup(line, author) : readDeletion(line, author);
      // No drawing holds a markup twice: of two with one id the newer counts.
      const isNewest = entry && entry.modified > (entries.get(entry.id)?.modified ?? -Infinity);
      if (isNewest) entries.set(entry.id, entry);
    }
  }
  const markups = [...entries.values()].map((entry) => withDetails(entry, details.get(entry.id)));
  const columns = beside.get("quorvel-columns") ?? null;
  const measures = readMeasuresNews(parseJson(beside.get("quorvel-page-measures") ?? ""));
  const pages = readPageOrder(beside.get("quorvel-page-order") ?? "");
  const places = readSheetPlaces(parseJson(beside.get("quorvel-sheet-places") ?? ""));
  const issues = readIssues(parseJson(beside.get("quorvel-sheet-issues") ?? ""));
  return { ok: true, writer, columns, measures, pages, places, issues, layer: { author, markups } };
}

function readDeletion(line: string, author: string): SharedVersion | null {
  const [, modified, id] = DELETION.exec(line) ?? [];
  if (id === undefined) return null;
  const time = Math.min(Number(modified), MAX_TIME);
  return { id: unescaped(id), author, modified: time, payload: "", deleted: true, replaced: [] };
}

function readMarkup(line: string, fileAuthor: string): SharedVersion | null {
  const id = attributeIn(line, "name");
  const modified = Number(attributeIn(line, "qv-modified") ?? 0);
  const element = id && Number.isFinite(modified) ? elementOf(line, id) : null;
  if (!id || !element || !XFDF_ELEMENTS.some((name) => name === localName(element.name))) return null;
  const payload = withLineBreaks(withAttributes(line, { "qv-modified": null }));
  const author = attributeIn(line, "title") || fileAuthor;
  return { id, author, modified: Math.min(modified, MAX_TIME), payload, deleted: false, replaced: [] };
}

/** Within tags they stay references: there a line break would be read as a blank. */
function withLineBreaks(payload: string): string {
  return payload
    .split("<")
    .map((part) => {
      const end = part.indexOf(">") + 1;
      return end > 0 ? part.slice(0, end) + part.slice(end).replaceAll("&#10;", "\n") : part;
    })
    .join("<");
}

function withDetails(entry: SharedVersion, line: string | undefined): SharedVersion {
  if (line === undefined) return entry;
  const title = attributeIn(line, "title");
  const replaced = attributeIn(line, "replaced", MAX_SIDE_LINE)?.split(" ") ?? [];
  const payload = title === null ? entry.payload : withAttributes(entry.payload, { title: title || null });
  const isFromFile = attributeIn(line, "from") === "file";
  return {
    ...entry,
    payload,
    author: attributeIn(line, "by") ?? entry.author,
    replaced,
    ...(isFromFile && { isFromFile }),
  };
}
