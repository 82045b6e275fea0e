/** The marked content round a vertical text, from which it is read back as it was typed. */
import type { PageRotation, Point } from "@quorvel/core/geometry/geometry";
import {
  type ContentOp,
  type DictOperand,
  isArrayOperand,
  isDictOperand,
  isNameOperand,
  isStringOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { formatPdfNumber } from "@quorvel/editing/content/stream/operations/serializeContent";
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import { utf16Hex } from "../textWriter/writeTexts";
import { canSetVertical } from "./verticalCharacters";

export interface VerticalRecord {
  readonly size: number;
  /** From one column to the next. */
  readonly pitch: number;
  readonly region: CjkRegion;
  /** The upper left corner of the columns, as they are read. */
  readonly origin: Point;
  /** In degrees: on a sheet that is stored turned the columns are, too. */
  readonly angle: PageRotation;
  readonly height: number | null;
  readonly text: string;
}

const REGIONS: readonly string[] = ["jp", "sc", "tc", "kr"] satisfies CjkRegion[];
const TURNS: readonly PageRotation[] = [0, 90, 180, 270];
const MIN_BYTES = 4;
const MAX_BYTES = 200_002;
const FARTHEST = 1e7;
const TALLEST = 1e6;

/** The properties that this program stores round a text; null for any other operation. */
export function ownProperties({ op, args }: ContentOp): DictOperand["entries"] | null {
  const [tag, properties] = args;
  const isOwn = op === "BDC" && isNameOperand(tag) && tag.name === "Quorvel" && isDictOperand(properties);
  return isOwn ? properties.entries : null;
}

export function isVerticalRecord(operation: ContentOp): boolean {
  return ownProperties(operation)?.get("V") === 1;
}

function numberWithin(value: Operand | undefined, least: number, most: number): number | null {
  return typeof value === "number" && value >= least && value <= most ? value : null;
}

export function originIn(entries: DictOperand["entries"]): Point | null {
  const stored = entries.get("O");
  if (!isArrayOperand(stored) || stored.length !== 2) return null;
  const [x, y] = stored.map((value) => numberWithin(value, -FARTHEST, FARTHEST));
  return x === null || y === null ? null : { x, y };
}

/** Null for a record that isn't as this program writes it. */
export function readVerticalRecord(operation: ContentOp): VerticalRecord | null {
  const entries = ownProperties(operation);
  if (entries?.get("V") !== 1) return null;
  const size = numberWithin(entries.get("Z"), 0.5, 1000);
  const pitch = size && numberWithin(entries.get("P"), size, 20 * size);
  const origin = originIn(entries);
  const region = entries.get("R");
  const height = entries.has("H") ? numberWithin(entries.get("H"), 1, TALLEST) : null;
  const angle = TURNS.find((turn) => turn === (entries.get("A") ?? 0));
  const text = storedText(entries.get("T"));
  if (!size || !pitch || !origin || angle === undefined || text === null) return null;
  if (!isNameOperand(region) || !REGIONS.includes(region.name)) return null;
  if (entries.has("H") && height === null) return null;
  return { size, pitch, origin, angle, region: region.name as CjkRegion, height, text };
}

function storedText(value: Operand | undefined): string | null {
  if (!isStringOperand(value)) return null;
  const { bytes } = value;
  if (bytes.length < MIN_BYTES || bytes.length > MAX_BYTES || bytes[0] !== 0xfe || bytes[1] !== 0xff) return null;
  const text = new TextDecoder("utf-16be").decode(bytes);
  return canSetVertical(text) ? text : null;
}

/** The operator that begins a record. */
export function recordStart({ size, pitch, region, origin, angle, height, text }: VerticalRecord): string {
  const turn = angle === 0 ? "" : ` /A ${angle}`;
  const place = `/O [${formatPdfNumber(origin.x)} ${formatPdfNumber(origin.y)}]${turn}`;
  const tall = height === null ? "" : `/H ${formatPdfNumber(height)} `;
  const sizes = `/V 1 /Z ${formatPdfNumber(size)} /P ${formatPdfNumber(pitch)}`;
  return `/Quorvel <<${sizes} /R /${region} ${place} ${tall}/T <FEFF${utf16Hex(text)}>>> BDC`;
}
