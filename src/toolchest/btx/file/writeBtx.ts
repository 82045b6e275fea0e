/*
 * Turns one BtxToolSet into the UTF-8 bytes of a file that readBtx can read back. Small functions
 * return arrays of lines, group and indented nest them, and writeBtx joins them at the end. The
 * title and binary data go through writeZlibValue and other free text through plainText, which
 * keeps markup characters and line ends out of the values. Unknown elements are XML already and go
 * in as they stand.
 */
import { escapeXmlText } from "@quorvel/core/guardedXml";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import {
  BTX_NUMBER_STYLES,
  type BtxAction,
  type BtxChild,
  BtxError,
  type BtxItem,
  type BtxToolSet,
} from "./btxToolSet";
import { ROOT_NAME } from "./readBtx";
import { bytesOfText, writeZlibValue } from "./zlibValues";

/** The file of one tool set. */
export function writeBtx(sets: BtxToolSet | readonly BtxToolSet[]): Uint8Array {
  const list = isList(sets) ? sets : [sets];
  // An empty list is refused as well as a longer one.
  if (list.length !== 1) throw new BtxError(`a .btx file holds one tool set, got ${list.length}`);
  const { id, title, version, baselineScale, doScale, items, unknown } = list[0];
  const lines = [
    '<?xml version="1.0" encoding="utf-8"?>',
    `<${ROOT_NAME} Version="${numberText(version)}">`,
    ...indented([
      element("Title", writeZlibValue(bytesOfText(title))),
      ...items.flatMap(itemLines),
      ...optional("CloudId", id),
      ...optional("BaselineScale", baselineScale),
      ...(doScale === null ? [] : [element("DoScale", booleanText(doScale))]),
      ...unknown,
    ]),
    `</${ROOT_NAME}>`,
  ];
  return new TextEncoder().encode(lines.map((line) => `${line}\r\n`).join(""));
}

/**
 * Array.isArray alone doesn't rule out a readonly array for the other branch of a condition; this
 * guard does.
 */
function isList(sets: BtxToolSet | readonly BtxToolSet[]): sets is readonly BtxToolSet[] {
  return Array.isArray(sets);
}

function itemLines(item: BtxItem): string[] {
  // A null scale is left out rather than written empty, because readBtx tells the two apart: no
  // Scale is null, an empty one is 1. The tool's own id isn't written, as readBtx gives a new one.
  return group(`ToolChestItem Version="${numberText(item.version)}"`, [
    ...item.resources.flatMap(({ id, data }) =>
      group("Resources", [element("ID", writeZlibValue(bytesOfText(id))), element("Data", writeZlibValue(data))]),
    ),
    element("Name", plainText(item.name)),
    ...markupLines(item),
    ...(item.scale === null ? [] : [element("Scale", numberText(item.scale))]),
    ...item.children.flatMap((child) => group("Child", markupLines(child))),
    element("Mode", item.mode),
    ...sequenceLines(item),
    ...(item.action ? group("Action", actionLines(item.action)) : []),
    ...item.unknown,
  ]);
}

function markupLines({ type, raw, x, y, index }: BtxChild): string[] {
  return [
    element("Type", plainText(type)),
    element("Raw", writeZlibValue(latin1Bytes(raw))),
    element("X", numberText(x)),
    element("Y", numberText(y)),
    element("Index", integerText(index)),
  ];
}

function sequenceLines({ sequence }: BtxItem): string[] {
  if (!sequence) return [];
  const { enabled, style, start, step, reset, renumber, id, prefix, suffix } = sequence;
  // An empty prefix or suffix is left out and reads back as an empty text. An id is left out just
  // when it is null.
  return group("Sequence", [
    element("Enabled", booleanText(enabled)),
    element("Style", BTX_NUMBER_STYLES[style]),
    element("Start", integerText(start)),
    element("Increment", integerText(step)),
    element("ResetMode", reset === "document" ? "Document" : "Page"),
    element("Renumber", booleanText(renumber)),
    ...optional("ID", id),
    ...optional("Prefix", prefix || null),
    ...optional("Suffix", suffix || null),
  ]);
}

function actionLines(action: BtxAction): string[] {
  const common = [element("Enabled", booleanText(action.enabled)), ...optional("ID", action.id)];
  if (action.kind === "uri") {
    return [...common, element("Type", "URI"), element("URI", plainText(action.uri)), ...optional("DMS", action.dms)];
  }
  const path = [element("Path", plainText(action.path)), element("Relative", booleanText(action.relative))];
  if (action.kind === "launch") return [...common, element("Type", "Launch"), ...path];
  const { name, params } = action.fit;
  return [
    ...[...common, element("Type", "GoToR"), ...path],
    ...[element("Page", integerText(action.page)), element("Destination", name)],
    ...params.map((value) => element("Param", numberText(value))),
  ];
}

/** The tags of a group stand on lines of their own. */
function group(tag: string, lines: readonly string[]): string[] {
  // The tag may carry attributes, which the end tag must not repeat: a ToolChestItem with a
  // Version closes as plain ToolChestItem.
  return [`<${tag}>`, ...indented(lines), `</${tag.split(" ")[0]}>`];
}

function indented(lines: readonly string[]): string[] {
  // Lines pass through here once for each level around them, so the ID of a resource ends up six
  // spaces deep.
  return lines.map((line) => `  ${line}`);
}

/**
 * Doesn't escape, because the value may be digits or text that is escaped already. Free text has
 * to go through plainText first.
 */
function element(name: string, value: string): string {
  return `<${name}>${value}</${name}>`;
}

function optional(name: string, text: string | null): string[] {
  return text === null ? [] : [element(name, plainText(text))];
}

/** Readers turn the plain line ends of a file into line feeds. */
function plainText(text: string): string {
  // Escaping comes first. The other way round, the ampersand of a line feed's character reference
  // would be escaped itself, and the reference would read back as plain characters.
  return escapeXmlText(text).replaceAll("\r", "&#13;").replaceAll("\n", "&#10;");
}

function numberText(value: number): string {
  return Number.isFinite(value) ? String(value) : "0";
}

function integerText(value: number): string {
  // 2.7 becomes 2. The fallback turns NaN, and the negative zero that -0.5 leaves, into a plain 0.
  return numberText(Math.trunc(value) || 0);
}

function booleanText(value: boolean): string {
  return value ? "True" : "False";
}
