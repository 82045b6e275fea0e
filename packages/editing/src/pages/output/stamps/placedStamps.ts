import { radToDeg } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { type DrawnStamp, drawnStamps, positionOf } from "./drawnStamps";
import { drawnPicture } from "./stampPicture";
import {
  type NormalLook,
  normalLook,
  STAMP_POSITIONS,
  type StampKind,
  type StampMargins,
  type StampPosition,
} from "./stampSpec";
import { typedLook, typedMargins, typedNumber, typedText } from "./typedStamp";

interface PlacedStamp {
  readonly look: NormalLook;
  /** Those that have the same stamp. Sheets of joined drawings may have others. */
  readonly pages: readonly PageNumber[];
}

interface PlacedHeader extends PlacedStamp {
  readonly texts: Readonly<Partial<Record<StampPosition, string>>>;
  /** Null where nobody can tell. */
  readonly margins: StampMargins | null;
}

interface PlacedWatermark extends PlacedStamp {
  readonly text: string;
  readonly rotation: number;
  readonly isBehind: boolean;
  /** The part of the page's width that its picture takes; null for a text. */
  readonly imageScale: number | null;
}

/** The header and footer that stand on a drawing, as they were typed. Null without any, and where they can't be read. */
export async function readPlacedHeader(bytes: Uint8Array): Promise<PlacedHeader | null> {
  const { stamps, count, pages } = await likeTheFirst(bytes, "Header");
  const [first, second] = stamps;
  if (!first) return null;
  if (first.typed) {
    const { texts, look, margins } = first.typed;
    const given = (texts ?? {}) as Readonly<Partial<Record<string, unknown>>>;
    const typed = Object.fromEntries(STAMP_POSITIONS.map((position) => [position, typedText(given[position])]));
    return { texts: typed, look: typedLook(look), margins: typedMargins(margins), pages };
  }
  const [drawn, next] = [textsOn(first), second && textsOn(second)];
  const texts = Object.fromEntries(
    [...drawn].map(([position, text]) => [position, withMacros(text, next?.get(position), count)]),
  );
  const look = first.lines[0]?.look;
  return look ? { texts, look, margins: null, pages } : null;
}

/** As `readPlacedHeader`, of the watermark. */
export async function readPlacedWatermark(bytes: Uint8Array): Promise<PlacedWatermark | null> {
  const { stamps, pages } = await likeTheFirst(bytes, "Watermark");
  const [first] = stamps;
  if (!first) return null;
  const { typed, lines, isBehind, sheet, content, opacity } = first;
  const picture = drawnPicture(content);
  return {
    look: typed ? typedLook(typed.look) : (lines[0]?.look ?? normalLook({ opacity })),
    pages,
    text: typed ? typedText(typed.text) : lines.map(({ text }) => text).join("\n"),
    rotation: typed ? (typedNumber(typed.rotation) ?? 0) : rotationIn(content),
    isBehind: typed ? typed.behind === true : isBehind,
    imageScale: picture && picture.width / sheet.width,
  };
}

/** Those that are as the first that tells what was typed, or else as the first. */
async function likeTheFirst(bytes: Uint8Array, kind: StampKind) {
  const document = await loadPdf(bytes);
  const all = drawnStamps(document, kind);
  const said = ({ typed }: DrawnStamp) => JSON.stringify(typed);
  const first = all.find(({ typed }) => typed) ?? all[0];
  const stamps = all.filter((stamp) => said(stamp) === said(first));
  return { stamps, count: document.getPageCount(), pages: stamps.map(({ page }) => page) };
}

function textsOn({ lines, sheet }: DrawnStamp): Map<StampPosition, string> {
  const texts = new Map<StampPosition, string>();
  for (const line of lines) {
    const position = positionOf(line, sheet);
    const before = texts.get(position);
    texts.set(position, before === undefined ? line.text : `${before}\n${line.text}`);
  }
  return texts;
}

/** Only the number of the page differs from sheet to sheet. */
function withMacros(text: string, next: string | undefined, count: number): string {
  const [parts, others] = [text, next ?? ""].map((line) => line.split(/(\d+)/));
  const isNumber = (part: string, index: number) => index % 2 === 1 && part !== others[index];
  if (parts.length !== others.length || !parts.some(isNumber)) return text;
  return parts
    .map((part, index) => (isNumber(part, index) ? "<<1>>" : index % 2 === 1 && part === `${count}` ? "<<n>>" : part))
    .join("");
}

/** The sheet is put upright before its stamp is turned. */
function rotationIn(stamp: string): number {
  const [, turned] = stamp.matchAll(/(\S+) (\S+) \S+ \S+ \S+ \S+ cm\b/g);
  return turned ? Math.round(radToDeg(Math.atan2(Number(turned[2]), Number(turned[1])))) : 0;
}
