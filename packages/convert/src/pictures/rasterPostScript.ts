/*
 * Writes pages into one PostScript file, each either as a given drawing program or as a compressed
 * RGB picture. All pages are checked first; then come the header, the prolog with the picture
 * procedure, the pages in order and the trailer. A picture's data stands in the file right after
 * the call that draws it, as ASCII85 text around Flate data at level 3 or run lengths at level 2.
 * The parts are joined only at the end.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { ascii85, runLengthEncode } from "./encoders";

export const POSTSCRIPT_LIMITS = { pages: 500, totalPixels: 160_000_000, maxDpi: 600, defaultDpi: 150 } as const;

/** A page as it is shown: a program that draws it, or its picture. */
export interface PostScriptPage {
  /** In points. */
  readonly width: number;
  readonly height: number;
  /** Of the picture, in pixels; 0 without one. */
  readonly px: number;
  readonly py: number;
  /** Three bytes for each pixel. */
  readonly rgb: Uint8Array;
  /**
   * Being set is what counts: even an empty string makes this a vector page, and the picture
   * fields aren't drawn.
   */
  readonly vector?: string;
  /** Why there is a picture where a program was wanted. */
  readonly pictureWhy?: string;
}

export interface PostScriptOptions {
  /** The language level: the older one has a weaker compression. */
  readonly level: 2 | 3;
  readonly title: string;
}

const MAX_TEXT = 120;

/**
 * QV_pic takes the source, width and height from the stack, the last one first. It paints the unit
 * square, which the caller has scaled to the page. The matrix turns the picture over, because its
 * rows run from the top down while PostScript counts upwards.
 */
const PROLOG = `%%BeginProlog
/QV_pic { /QV_h exch def /QV_w exch def /QV_src exch def
  /DeviceRGB setcolorspace
  << /ImageType 1 /Width QV_w /Height QV_h /BitsPerComponent 8 /Decode [0 1 0 1 0 1]
     /ImageMatrix [QV_w 0 0 QV_h neg 0 QV_h] /DataSource QV_src >> image } bind def
%%EndProlog
`;

/** Writes a whole PostScript file. Fails with a sentence. */
export async function writeRasterPostScript(
  pages: readonly PostScriptPage[],
  { level, title }: PostScriptOptions,
): Promise<Uint8Array> {
  checkPages(pages);
  const encoder = new TextEncoder();
  const parts: Uint8Array[] = [encoder.encode(header(pages, level, title) + PROLOG)];
  for (const [index, page] of pages.entries()) {
    parts.push(encoder.encode(pageStart(page, index + 1)));
    if (page.vector !== undefined) {
      // Without a line break, showpage could run into the program's last word.
      parts.push(encoder.encode(`${page.vector}${page.vector.endsWith("\n") ? "" : "\n"}showpage\n`));
      continue;
    }
    const packing = level === 3 ? "FlateDecode" : "RunLengthDecode";
    const size = `${page.width.toFixed(2)} ${page.height.toFixed(2)} scale`;
    // The filters read from the file itself, starting after this line, so nothing may come between
    // it and the data. The end mark that ascii85 writes stops the reading, and the rest is run as
    // program again.
    const source = `currentfile /ASCII85Decode filter /${packing} filter ${page.px} ${page.py} QV_pic`;
    parts.push(encoder.encode(`gsave\n${size}\n${source}\n`));
    parts.push(ascii85(level === 3 ? await deflated(page.rgb) : runLengthEncode(page.rgb)));
    // grestore takes back the scaling to the page's size.
    parts.push(encoder.encode("\ngrestore\nshowpage\n"));
    // Lets other work have its turn between pictures, as packing a large one takes long.
    await yieldToLoop();
  }
  parts.push(encoder.encode("%%Trailer\n%%EOF\n"));
  return joinBytes(parts);
}

function checkPages(pages: readonly PostScriptPage[]): void {
  const { pages: mostPages, totalPixels } = POSTSCRIPT_LIMITS;
  if (pages.length === 0 || pages.length > mostPages) throw new Error(`PostScript takes 1 to ${mostPages} pages`);
  // Vector pages with px and py of 0 add nothing to the sum.
  if (pages.reduce((sum, { px, py }) => sum + px * py, 0) > totalPixels) {
    throw new Error("Too many pixels for one PostScript file: choose fewer pages or a lower resolution");
  }
  for (const { vector, rgb, px, py } of pages) {
    // A picture of 4 by 2 pixels must have exactly 24 bytes. A program may hold only printable
    // ASCII and line feeds, which keeps the promise of Clean7Bit in the header; tabs and carriage
    // returns are refused too.
    if (vector === undefined) {
      if (px < 1 || py < 1 || rgb.length !== px * py * 3) throw new Error("A page picture has the wrong size");
    } else if (/[^\n -~]/.test(vector)) throw new Error("A vector page has text PostScript cannot carry");
  }
}

function header(pages: readonly PostScriptPage[], level: number, title: string): string {
  // Width and height are looked up apart, so pages of 600 by 800 and 900 by 500 give a box of 900
  // by 800.
  const largest = (side: "width" | "height") => Math.ceil(pages.reduce((most, page) => Math.max(most, page[side]), 0));
  // Pages of equal rounded size share one entry; entries after the first go on lines that continue
  // the comment.
  const sizes = [...new Set(pages.map(({ width, height }) => `${Math.round(width)} ${Math.round(height)}`))];
  const lines = [
    "%!PS-Adobe-3.0",
    "%%Creator: Quorvel",
    `%%Title: ${cleanText(title) || "drawing"}`,
    `%%LanguageLevel: ${level}`,
    "%%DocumentData: Clean7Bit",
    `%%Pages: ${pages.length}`,
    `%%BoundingBox: 0 0 ${largest("width")} ${largest("height")}`,
    ...sizes.map((size, index) => `${index === 0 ? "%%DocumentMedia:" : "%%+"} Size${index + 1} ${size} 0 () ()`),
    "%%Orientation: Portrait",
    "%%EndComments",
  ];
  return `${lines.join("\n")}\n`;
}

function pageStart({ width, height, vector, pictureWhy }: PostScriptPage, number: number): string {
  const size = `${Math.round(width)} ${Math.round(height)}`;
  const reason = pictureWhy ? ` (${cleanText(pictureWhy)})` : "";
  const lines = [
    `%%Page: ${number} ${number}`,
    `%%PageBoundingBox: 0 0 ${size}`,
    `%%QuorvelPage: ${vector === undefined ? `picture${reason}` : "vector"}`,
    "%%BeginPageSetup",
    `<< /PageSize [${size}] >> setpagedevice`,
    "%%EndPageSetup",
  ];
  return `${lines.join("\n")}\n`;
}

/**
 * Makes text fit for a comment line: a line break becomes "?" and so can't start a new line, and
 * brackets and backslashes go. "Plan (A)" becomes "Plan A".
 */
function cleanText(text: string): string {
  return text
    .replace(/[^ -~]/gu, "?")
    .replace(/[()\\]/g, "")
    .slice(0, MAX_TEXT);
}

/** Packed beside the page's thread. */
async function deflated(bytes: Uint8Array): Promise<Uint8Array> {
  // "deflate" here means data in the zlib wrapping, which is what FlateDecode reads; "deflate-raw"
  // would lack it.
  const packed = new Blob([bytes as BlobPart]).stream().pipeThrough(new CompressionStream("deflate"));
  return new Uint8Array(await new Response(packed).arrayBuffer());
}
