import { entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes } from "../../content/streams/storedStreams";
import { xmlEscape } from "./metadataText";

/** The XMP packet of a file: what it says of itself, as XML. It is edited as text, so that all else in it stays. */

export const MAX_XMP_BYTES = 1_048_576;
const MAX_TAGS = 50_000;
const MAX_DEPTH = 64;

/** The names that the schemas publish. */
const NAMESPACES = {
  dc: "http://purl.org/dc/elements/1.1/",
  xmp: "http://ns.adobe.com/xap/1.0/",
  xmpMM: "http://ns.adobe.com/xap/1.0/mm/",
  pdf: "http://ns.adobe.com/pdf/1.3/",
  pdfaid: "http://www.aiim.org/pdfa/ns/id/",
  pdfxid: "http://www.npes.org/pdfx/ns/id/",
  pdfe: "http://www.aiim.org/pdfe/ns/id/",
} as const;
export type Schema = keyof typeof NAMESPACES;

const RDF = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
const PACKET_ID = "W5M0MpCehiHzreSzNTczkc9d";

export interface XmpFields {
  readonly title?: string;
  readonly author?: string;
  readonly subject?: string;
  readonly keywords?: string;
  readonly producer?: string;
  readonly creatorTool?: string;
  /** Both as XMP writes dates. */
  readonly created?: string | null;
  readonly modified: string;
}

/** Which part of the archiving standard a file claims to follow. */
export interface PdfAClaim {
  readonly part: string;
  /** "" where the part has no levels. */
  readonly conformance: string;
}

export interface UpdatedXmp {
  readonly xml: string;
  /** Whether it was written anew, and why. */
  readonly created: boolean;
  readonly reason?: string;
}

export function xmpPdfA(text: string): PdfAClaim | null {
  const part = /pdfaid:part\s*(?:>|=\s*["'])\s*(\d)/.exec(text);
  const conformance = /pdfaid:conformance\s*(?:>|=\s*["'])\s*([ABU])/i.exec(text);
  return part && { part: part[1]!, conformance: conformance?.[1]?.toUpperCase() ?? "" };
}

/** A document's own packet; null when there is none that can be read. */
export function packetText({ catalog }: PDFDocument): string | null {
  const packet = entryOf(catalog, "Metadata");
  const bytes = packet instanceof PDFStream ? decodedStreamBytes(packet, MAX_XMP_BYTES) : null;
  return bytes && new TextDecoder().decode(bytes);
}

/** A property of a document's packet, written as an element or as an attribute; null when it isn't there. */
export function packetValue(document: PDFDocument, name: string): string | null {
  const pattern = new RegExp(`${name}\\s*(?:>|=\\s*["'])\\s*([^<"']*)`);
  return pattern.exec(packetText(document) ?? "")?.[1].trim() ?? null;
}

/** The claim of a document's own packet. */
export function declaredPdfA(document: PDFDocument): PdfAClaim | null {
  const text = packetText(document);
  return text === null ? null : xmpPdfA(text);
}

/** Why a packet can't be edited as text; null when it can. */
export function xmpUnsafe(text: string): string | null {
  if (new TextEncoder().encode(text).length > MAX_XMP_BYTES) return "too large";
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) return "has a DTD";
  if (text.includes("<!--") || text.includes("<![CDATA[")) return "has a comment or CDATA";
  if (/\sxmlns\s*=/.test(text)) return "has a default namespace";
  const bindings = declaredPrefixes(text);
  if (bindings.some(([prefix, name]) => bindings.some(([other, its]) => other === prefix && its !== name))) {
    return "a prefix is bound twice";
  }
  if (!/<rdf:RDF[\s>]/.test(text) || !text.includes("</rdf:RDF")) return "no rdf:RDF";
  return unbalanced(text);
}

function unbalanced(text: string): string | null {
  let tags = 0;
  let depth = 0;
  for (const [tag, slash] of text.matchAll(/<(\/?)[A-Za-z_][\w:.-]*[^<>]*>/g)) {
    if (++tags > MAX_TAGS) return "too many elements";
    if (slash) depth--;
    else if (!tag.endsWith("/>")) depth++;
    if (depth > MAX_DEPTH) return "nested too deeply";
    if (depth < 0) return "unbalanced";
  }
  return depth === 0 ? null : "unbalanced";
}

/** Each binding once. */
function declaredPrefixes(text: string): (readonly [prefix: string, namespace: string])[] {
  const found = new Map<string, readonly [string, string]>();
  for (const [, prefix, quoted] of text.matchAll(/\sxmlns:([\w.-]+)\s*=\s*("[^"]*"|'[^']*')/g)) {
    const namespace = quoted!.slice(1, -1);
    found.set(`${prefix} ${namespace}`, [prefix!, namespace]);
  }
  return [...found.values()];
}

/** Other programs read nothing of such a packet, whatever is written into it. */
function unboundPrefix(text: string): string | null {
  const bound = new Set(["xml", ...declaredPrefixes(text).map(([prefix]) => prefix)]);
  const isBound = Array.from(text.matchAll(/<([A-Za-z_][\w.-]*):/g)).every(([, prefix]) => bound.has(prefix!));
  return isBound ? null : "a prefix is not bound";
}

const REPLACED: readonly (readonly [Schema, string])[] = [
  ["dc", "title"],
  ["dc", "creator"],
  ["dc", "description"],
  ["pdf", "Keywords"],
  ["pdf", "Producer"],
  ["xmp", "ModifyDate"],
  ["xmp", "MetadataDate"],
  ["xmp", "CreatorTool"],
];

/** A packet with the new values. One that can't be edited gives way to a new one, which keeps only its claim. */
export function updateXmp(oldText: string | null, fields: XmpFields, forcedReason?: string): UpdatedXmp {
  const reason = forcedReason ?? (oldText === null ? "missing" : (xmpUnsafe(oldText) ?? unboundPrefix(oldText)));
  if (oldText === null || reason) {
    const description = xmpDescription(fields, "", oldText === null ? null : xmpPdfA(oldText));
    return { xml: xmpPacket(description), created: true, reason: reason ?? "missing" };
  }
  const prefixes = declaredPrefixes(oldText);
  const namesOf = (schema: Schema, property: string) => {
    return prefixes.filter(([, name]) => name === NAMESPACES[schema]).map(([prefix]) => `${prefix}:${property}`);
  };
  let text = oldText;
  for (const [schema, property] of REPLACED) {
    for (const name of namesOf(schema, property)) text = withoutProperty(text, name);
  }
  const keepsCreated = namesOf("xmp", "CreateDate").some((name) => text.includes(name));
  const about = /<rdf:Description[^<>]*?\srdf:about\s*=\s*("[^"]*"|'[^']*')/.exec(text)?.[1]?.slice(1, -1) ?? "";
  const description = xmpDescription(
    keepsCreated ? { ...fields, created: null } : fields,
    unescaped(about),
    null, // an old claim stays where it is
  );
  const end = text.lastIndexOf("</rdf:RDF");
  return { xml: `${text.slice(0, end)}${description}\n${text.slice(end)}`, created: false };
}

function unescaped(text: string): string {
  const entities = { "&lt;": "<", "&gt;": ">", "&quot;": '"', "&apos;": "'", "&amp;": "&" } as const;
  return text.replace(/&(?:lt|gt|quot|apos|amp);/g, (entity) => entities[entity as keyof typeof entities]);
}

/** Without the elements and the attributes of this name. */
export function withoutProperty(text: string, name: string): string {
  const pattern = name.replace(/[.-]/g, "\\$&");
  const attribute = new RegExp(`(<rdf:Description(?=\\s)[^<>]*?)\\s${pattern}\\s*=\\s*(?:"[^"]*"|'[^']*')`, "g");
  const start = new RegExp(`<${pattern}(?:\\s[^<>]*|/)?>`, "g");
  const kept: string[] = [];
  let at = 0;
  for (let tag = start.exec(text); tag; tag = start.exec(text)) {
    const isEmpty = tag[0].endsWith("/>");
    const end = isEmpty ? tag.index : text.indexOf(`</${name}`, tag.index);
    if (end < 0) break;
    kept.push(text.slice(at, tag.index));
    at = text.indexOf(">", end) + 1;
    start.lastIndex = at;
  }
  return [...kept, text.slice(at)].join("").replace(attribute, "$1");
}

/** The frame of every packet that is written here. */
export function xmpPacket(descriptions: string): string {
  return [
    `<?xpacket begin="\uFEFF" id="${PACKET_ID}"?>`,
    '<x:xmpmeta xmlns:x="adobe:ns:meta/">',
    `<rdf:RDF xmlns:rdf="${RDF}">`,
    descriptions,
    "</rdf:RDF>",
    "</x:xmpmeta>",
    '<?xpacket end="w"?>',
  ].join("\n");
}

function xmpDescription(fields: XmpFields, about: string, claim: PdfAClaim | null): string {
  const schemas: readonly Schema[] = claim ? ["dc", "xmp", "pdf", "pdfaid"] : ["dc", "xmp", "pdf"];
  const element = (name: string, text: string | null | undefined) => xmpElement(name, text || null);
  const { title, author, subject, keywords, producer, creatorTool, created, modified } = fields;
  return describedBy(schemas, about, [
    element("pdfaid:part", claim?.part) + element("pdfaid:conformance", claim?.conformance),
    xmpTranslated("dc:title", title || null),
    xmpList("dc:creator", author || null),
    xmpTranslated("dc:description", subject || null),
    element("xmp:CreateDate", created),
    element("xmp:ModifyDate", modified) + element("xmp:MetadataDate", modified),
    element("xmp:CreatorTool", creatorTool),
    element("pdf:Producer", producer),
    element("pdf:Keywords", keywords),
  ]);
}

/** A description of these lines; empty ones are left out. */
export function describedBy(schemas: readonly Schema[], about: string, lines: readonly string[]): string {
  const declarations = schemas.map((schema) => ` xmlns:${schema}="${NAMESPACES[schema]}"`).join("");
  const start = `<rdf:Description rdf:about="${xmlEscape(about)}"${declarations}>`;
  return [start, ...lines.filter(Boolean), "</rdf:Description>"].join("\n");
}

/** Each of these gives nothing for a missing text. */
export function xmpElement(name: string, text: string | null): string {
  return text === null ? "" : `<${name}>${xmlEscape(text)}</${name}>`;
}

export function xmpTranslated(name: string, text: string | null): string {
  if (text === null) return "";
  return `<${name}><rdf:Alt><rdf:li xml:lang="x-default">${xmlEscape(text)}</rdf:li></rdf:Alt></${name}>`;
}

export function xmpList(name: string, text: string | null): string {
  return text === null ? "" : `<${name}><rdf:Seq><rdf:li>${xmlEscape(text)}</rdf:li></rdf:Seq></${name}>`;
}
