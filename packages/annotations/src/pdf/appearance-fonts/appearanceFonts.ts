import { EmbeddedFace, TYPE3_CODES } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { metricsFamily } from "@quorvel/fonts/measuring/text-width/families";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import type { FontProgram } from "@quorvel/fonts/programs/truetype/readTrueType";
import type { AppearanceFaces } from "../../drawing/appearance-stream/appearance";
import { drawnLetters, isStandard } from "../../drawing/appearance-stream/drawnLetters";
import { lineSpansOf } from "../../drawing/appearance-stream/textLayout";
import type { DrawingItem } from "../../drawing/drawing-lists/drawingList";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import type { Annotation, MarkupFont } from "../../model/markupRecord";
import { mergeFontStyle } from "../../rich-text/styled/runStyle";
import { drawnLine } from "./drawnLine";
import { type FaceSource, fallbackSources, ownSource } from "./faceSources";
import { type FontFileLoader, fontEvents, loadFontProgram } from "./fontFiles";

/** For italics whose file tells no angle, as Roboto's: they would be slanted once more when they are drawn. */
const USUAL_ITALIC_ANGLE = -12;

/**
 * The embedded faces that draw the texts of the markups of one written file. Appearance streams ask it for
 * their fonts.
 */
export class AppearanceFonts implements AppearanceFaces {
  readonly drawnLine = drawnLine;
  /** By font file: as many Type 3 faces as its characters need, then a composite one for any that are left. */
  private readonly faces: ReadonlyMap<string, readonly EmbeddedFace[]>;

  private constructor(faces: ReadonlyMap<string, readonly EmbeddedFace[]>) {
    this.faces = faces;
  }

  /** Null without a loader, and when the standard fonts draw everything. */
  static async for(markups: readonly Annotation[], load: FontFileLoader | null): Promise<AppearanceFonts | null> {
    if (!load) return null;
    const faces = await loadFaces(markups, load);
    return faces.size > 0 ? new AppearanceFonts(faces) : null;
  }

  face(font: FontSpec): EmbeddedFace | null {
    return this.ownFaces(font)[0] ?? null;
  }

  fallbacksFor(font: FontSpec): readonly EmbeddedFace[] {
    return [...this.ownFaces(font).slice(1), ...this.fallbackFaces(font)];
  }

  get fallbacks(): readonly EmbeddedFace[] {
    return this.fallbackFaces({ size: 1 });
  }

  /** The faces that something was drawn with. */
  get used(): readonly EmbeddedFace[] {
    return [...this.faces.values()].flat().filter((face) => face.isUsed);
  }

  private ownFaces(font: FontSpec): readonly EmbeddedFace[] {
    return this.facesFrom(ownSource(font));
  }

  private fallbackFaces(font: FontSpec): readonly EmbeddedFace[] {
    return fallbackSources(font).flatMap((source) => this.facesFrom(source));
  }

  private facesFrom(source: FaceSource | null): readonly EmbeddedFace[] {
    return (source && this.faces.get(source.file)) ?? [];
  }
}

/** A font file that a text may need. */
interface LoadedFont {
  readonly source: FaceSource;
  readonly program: FontProgram;
  readonly firstFace: EmbeddedFace;
  /** What it draws: each takes a code. */
  readonly glyphs: Set<string>;
}

/** The faces of the fonts that draw the markups' texts, by file: one that is tried later is loaded only when it must be. */
async function loadFaces(
  markups: readonly Annotation[],
  load: FontFileLoader,
): Promise<Map<string, readonly EmbeddedFace[]>> {
  const fonts = new Map<string, LoadedFont>();
  const loadFont = async (source: FaceSource): Promise<LoadedFont | null> => {
    const program = await loadFontProgram(source.file, load);
    const font = fonts.get(source.file) ?? (program && loadedFont(program, source));
    if (font) fonts.set(source.file, font);
    return font;
  };
  let areLost = false;
  const findFont = async (letter: string, font: FontSpec): Promise<void> => {
    let isUnread = false;
    for (const source of sourcesOf(letter, font)) {
      const found = await loadFont(source);
      isUnread ||= !found;
      if (!found?.firstFace.hasAll(letter)) continue;
      for (const glyph of [letter, ...letter]) found.glyphs.add(glyph);
      return;
    }
    const chars = [...letter];
    if (chars.length > 1) await Promise.all(chars.map((char) => findFont(char, font)));
    else if (isUnread && !isStandard(letter)) areLost = true;
  };
  await Promise.all(
    neededLetters(markups).flatMap(({ letters, font }) => [...letters].map((letter) => findFont(letter, font))),
  );
  if (areLost) fontEvents.emit("letters-lost", undefined);
  return new Map(Array.from(fonts, ([file, font]) => [file, facesOf(font)]));
}

function loadedFont(read: FontProgram, source: FaceSource): LoadedFont {
  const program = source.isItalic && read.italicAngle === 0 ? { ...read, italicAngle: USUAL_ITALIC_ANGLE } : read;
  const firstFace = new EmbeddedFace(program, source.name, source.kerningFace, "type3");
  return { source, program, firstFace, glyphs: new Set() };
}

/** `RobotoR`, `RobotoRT2` and so on, and the composite `RobotoR0`. */
function facesOf({ source: { name, kerningFace }, program, firstFace, glyphs }: LoadedFont): EmbeddedFace[] {
  const count = Math.ceil(glyphs.size / TYPE3_CODES.length);
  const others = Array.from({ length: Math.max(0, count - 1) }, (_, i) => {
    return new EmbeddedFace(program, `${name}T${i + 2}`, kerningFace, "type3");
  });
  return [firstFace, ...others, new EmbeddedFace(program, `${name}0`, kerningFace)];
}

/** Where to look for a letter: in its family's own file, then in those for all families. */
function sourcesOf(letter: string, font: FontSpec): readonly FaceSource[] {
  const own = ownSource(font);
  const fallbacks = isStandard(letter) ? [] : fallbackSources(font, letter);
  return own ? [own, ...fallbacks] : fallbacks;
}

interface FontLetters {
  readonly font: FontSpec;
  readonly letters: Set<string>;
}

/** The letters of all texts, by the font files that may draw them. */
function neededLetters(markups: readonly Annotation[]): FontLetters[] {
  const needed = new Map<string, FontLetters>();
  for (const { text, font } of markups.flatMap(drawnTexts)) {
    const key = [metricsFamily(font.family), font.bold ?? false, font.italic ?? false].join();
    const { letters } = needed.get(key) ?? { letters: new Set() };
    needed.set(key, { font, letters });
    for (const letter of drawnLetters(drawnLine(text))) letters.add(letter);
  }
  return [...needed.values()];
}

interface StyledText {
  readonly text: string;
  readonly font: MarkupFont;
}

function drawnTexts(markup: Annotation): StyledText[] {
  return drawingItems(markup).flatMap((item) => {
    if (item.kind !== "text") return [];
    const spans = lineSpansOf(item).flat();
    return spans.map(({ text, style }) => ({ text, font: mergeFontStyle(item.font, style) }));
  });
}

function drawingItems(markup: Annotation): readonly DrawingItem[] {
  try {
    return markupDrawingList(markup);
  } catch {
    return []; // its appearance fails too, and is left out there
  }
}
