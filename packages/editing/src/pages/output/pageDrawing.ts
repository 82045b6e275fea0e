/** What the modules that draw onto pages share: numbers, texts in the standard fonts, resources, and where content goes. */

import type { Matrix, Size } from "@quorvel/core/geometry/geometry";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { messageOf } from "@quorvel/core/messageOf";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  type PDFImage,
  PDFName,
  PDFNull,
  type PDFObject,
  PDFPage,
  type PDFPageLeaf,
  type PDFRef,
  PDFStream,
  StandardFontEmbedder,
  type StandardFonts,
} from "@quorvel/pdf/library/pdfLibrary";
import { inheritedEntry } from "../frame/dictionaryEntries";
import { PagesError } from "../frame/pagesError";
import type { PageInfo } from "../sequence/pageGeometry";
import { stateGuards } from "./stateGuards";

/** Red, green and blue from 0 to 1. */
export type Rgb = readonly [red: number, green: number, blue: number];

/** A number as content streams take it: without an exponent. */
export function contentNumber(value: number, decimals = 3): string {
  const text = String(Number(value.toFixed(decimals)));
  if (/^-?[\d.]+$/.test(text)) return text;
  throw new PagesError("size", "A position on the page is out of range.");
}

export function contentNumbers(values: readonly number[], decimals?: number): string {
  return values.map((value) => contentNumber(value, decimals)).join(" ");
}

/** The matrix that puts a page upright with its lower left corner at the origin, in the page's own units. */
export function uprightMatrix({ cropBox, rotation }: Pick<PageInfo, "cropBox" | "rotation">): Matrix {
  return readerSpace({ cropBox, rotation, userUnit: 1 }).fromPage;
}

/** One of the fonts that every reader has. What it lacks is drawn as a question mark. */
export class StandardFont {
  readonly #metrics: StandardFontEmbedder;
  readonly #characters: ReadonlySet<number>;
  #codes: ReadonlyMap<number, string> | undefined;
  #ref: PDFRef | undefined;

  constructor(
    private readonly document: PDFDocument,
    private readonly name: `${StandardFonts}`,
  ) {
    this.#metrics = StandardFontEmbedder.for(name as Parameters<typeof StandardFontEmbedder.for>[0]);
    this.#characters = new Set(this.#metrics.encoding.supportedCodePoints);
  }

  /** The font in the document, where it stands only if it is asked for. */
  get ref(): PDFRef {
    const { context } = this.document;
    const isOfSigns = this.name === "ZapfDingbats" || this.name === "Symbol";
    const encoding = isOfSigns ? undefined : "WinAnsiEncoding";
    this.#ref ??= context.register(
      context.obj({ Type: "Font", Subtype: "Type1", BaseFont: this.name, Encoding: encoding }),
    );
    return this.#ref;
  }

  has(character: string): boolean {
    return this.#characters.has(character.codePointAt(0)!);
  }

  drawable(text: string): string {
    return Array.from(text, (character) => (this.has(character) ? character : "?")).join("");
  }

  width(text: string, size: number): number {
    return this.#metrics.widthOfTextAtSize(text, size);
  }

  /** How far letters reach above the baseline. */
  ascent(size: number): number {
    return this.#metrics.heightOfFontAtSize(size, { descender: false });
  }

  /** The character that a code of the font stands for. */
  characterOf(code: number): string | undefined {
    this.#codes ??= new Map(
      Array.from(this.#characters, (point) => {
        const character = String.fromCodePoint(point);
        return [this.#metrics.encodeText(character).asBytes()[0], character];
      }),
    );
    return this.#codes.get(code);
  }

  /** The operand that shows a text. */
  encoded(text: string): string {
    return String(this.#metrics.encodeText(text));
  }
}

export interface ShownText {
  readonly text: string;
  readonly font: StandardFont;
  /** What the page's resources call the font. */
  readonly fontName: string;
  readonly size: number;
  readonly colour: Rgb;
  /** Where the baseline begins. */
  readonly x: number;
  readonly y: number;
  /** Degrees counter-clockwise. */
  readonly angle?: number;
}

export function textOperators({ text, font, fontName, size, colour, x, y, angle = 0 }: ShownText): string {
  const place = contentNumbers([...turn(angle)], 6);
  return `BT /${fontName} ${contentNumber(size)} Tf ${contentNumbers(colour)} rg ${place} ${contentNumbers([x, y])} Tm ${font.encoded(text)} Tj ET`;
}

/** The first four numbers of a matrix that turns by degrees. */
export function turn(degrees: number): readonly [number, number, number, number] {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
  return [cos, sin, -sin, cos];
}

export interface PictureFile {
  readonly type: "png" | "jpg";
  readonly data: Uint8Array;
}

/** Embeds a picture at once: with the save a faulty one would fail the whole document. */
export async function embedPicture(document: PDFDocument, { type, data }: PictureFile): Promise<PDFImage> {
  try {
    const image = type === "png" ? await document.embedPng(data) : await document.embedJpg(data);
    await image.embed();
    return image;
  } catch (error) {
    const reason = messageOf(error);
    throw new PagesError("unreadable", `The picture could not be read: ${reason}`, { cause: error });
  }
}

/** Adds to what a page or a form draws with, and leaves alone what others share with it. */
export class PageResources {
  readonly #resources: PDFDict;
  readonly #own = new Map<string, PDFDict>();
  readonly #lastNumbers = new Map<string, number>();
  readonly #fonts = new Map<PDFRef, string>();

  constructor(page: PDFDict) {
    const present = inheritedEntry(page, "Resources");
    this.#resources = present instanceof PDFDict ? present.clone() : page.context.obj({});
    page.set(PDFName.of("Resources"), this.#resources);
  }

  /** Gives the name under which the value stands. A number follows the wanted one where that is taken, or always. */
  add(category: string, wanted: string, value: PDFObject, isNumbered = false): string {
    const resources = this.#category(category);
    const key = `${category}/${wanted}`;
    let number = this.#lastNumbers.get(key) ?? 0;
    const name = () => (isNumbered || number > 0 ? `${wanted}${number}` : wanted);
    while (resources.has(PDFName.of(name()))) number++;
    this.#lastNumbers.set(key, number);
    resources.set(PDFName.of(name()), value);
    return name();
  }

  /** The name of a font that the page may draw with more than once. */
  font(wanted: string, font: PDFRef): string {
    const name = this.#fonts.get(font) ?? this.add("Font", wanted, font);
    this.#fonts.set(font, name);
    return name;
  }

  #category(category: string): PDFDict {
    const known = this.#own.get(category);
    if (known) return known;
    const present = this.#resources.lookup(PDFName.of(category));
    const own = present instanceof PDFDict ? present.clone() : this.#resources.context.obj({});
    this.#resources.set(PDFName.of(category), own);
    this.#own.set(category, own);
    return own;
  }
}

/** What a page's Contents lists. */
export function contentEntries(page: PDFPageLeaf): PDFObject[] {
  const stored = page.get(PDFName.of("Contents"));
  const value = page.context.lookup(stored);
  if (value instanceof PDFArray) return value.asArray();
  return stored && value instanceof PDFStream ? [stored] : [];
}

/** For drawing on a page. What is damaged would be gone for good if it were replaced. */
export function changeableContent(page: PDFPageLeaf): PDFObject[] {
  const value = page.lookup(PDFName.of("Contents"));
  if (value === undefined || value === PDFNull || value instanceof PDFArray || value instanceof PDFStream) {
    return contentEntries(page);
  }
  throw new PagesError("unreadable", "The content of a page is damaged, so nothing can be drawn on it.");
}

/** Draws over a page, whatever state its own content ends in. */
export function drawOver(document: PDFDocument, page: PDFPageLeaf, content: string): void {
  const { context } = document;
  const own = changeableContent(page);
  const guards = stateGuards(document, own);
  const [before, after, drawn] = [guards.before, guards.after, content].map((text) =>
    context.register(context.flateStream(text)),
  );
  page.set(PDFName.of("Contents"), context.obj([before, ...own, after, drawn]));
}

/** What a page draws with: by category, the values by their names. */
export type ResourceValues = Readonly<Record<string, Readonly<Record<string, PDFObject>>>>;

/** A new page with this content. It isn't among the document's pages yet. */
export function drawnPage(document: PDFDocument, size: Size, content: string, resources: ResourceValues): PDFRef {
  const { context } = document;
  const page = PDFPage.create(document);
  page.setSize(size.width, size.height);
  const values = context.obj({});
  for (const [category, entries] of Object.entries(resources)) values.set(PDFName.of(category), context.obj(entries));
  page.node.set(PDFName.of("Contents"), context.register(context.flateStream(content)));
  page.node.set(PDFName.of("Resources"), values);
  return page.ref;
}
