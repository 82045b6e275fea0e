import { EmbeddedFace, TYPE3_CODES } from "@quorvel/fonts/embedding/faces";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width";
import type { FontProgram } from "@quorvel/fonts/programs/truetype";
import type { AppearanceFonts as FontHost } from "../../drawing/appearance-stream";
import { isDrawn } from "../../drawing/appearance-stream/faceRuns";
import { lineSpansOf } from "../../drawing/appearance-stream/textLayout";
import { type DrawingItem, markupDrawingList } from "../../drawing/drawing-lists";
import type { Annotation, MarkupFont } from "../../model/markupRecord";
import { mergeFontStyle } from "../../rich-text/styledRuns";
import { drawnLine } from "./drawnLine";
import { type FaceSource, fallbackSources, fallbackSourcesOf, ownSource } from "./faceSources";
import { type FontFileLoader, loadFontProgram } from "./fontFiles";

const HIGHEST_LATIN1 = 0xff;
/** For italics whose file tells no angle, as Roboto's: they would be slanted once more when they are drawn. */
const USUAL_ITALIC_ANGLE = -12;

/**
 * The embedded faces that draw the texts of the markups of one written file. It is the host of the same name that
 * appearance streams ask for their fonts.
 */
export class AppearanceFonts implements FontHost {
  readonly drawnLine = drawnLine;
  /** By font file: as many Type 3 faces as its characters need, then a composite one for any that are left. */
  private readonly faces: ReadonlyMap<string, readonly EmbeddedFace[]>;

  private constructor(faces: ReadonlyMap<string, readonly EmbeddedFace[]>) {
    this.faces = faces;
  }

  /** Null without a loader, and when the standard fonts draw everything. */
  static async for(markups: readonly Annotation[], load: FontFileLoader | null): Promise<AppearanceFonts | null> {
    if (!load) return null;
    const faces = new Map<string, readonly EmbeddedFace[]>();
    const loadFaces = async ({ source, characters }: NeededFont) => {
      const program = await loadFontProgram(source.file, load);
      if (program) faces.set(source.file, facesOf(program, source, characters.size));
    };
    await Promise.all(neededFonts(markups).map(loadFaces));
    return faces.size > 0 ? new AppearanceFonts(faces) : null;
  }

  face(font: FontSpec): EmbeddedFace | null {
    return this.ownFaces(font)[0] ?? null;
  }

  fallbacksFor(font: FontSpec): readonly EmbeddedFace[] {
    return [...this.ownFaces(font).slice(1), ...this.fallbackFaces(font.bold ?? false)];
  }

  get fallbacks(): readonly EmbeddedFace[] {
    return this.fallbackFaces(false);
  }

  /** The faces that something was drawn with. */
  get used(): readonly EmbeddedFace[] {
    return [...this.faces.values()].flat().filter((face) => face.isUsed);
  }

  private ownFaces(font: FontSpec): readonly EmbeddedFace[] {
    return this.facesFrom(ownSource(font));
  }

  private fallbackFaces(isBold: boolean): readonly EmbeddedFace[] {
    return fallbackSources(isBold).flatMap((source) => this.facesFrom(source));
  }

  private facesFrom(source: FaceSource | null): readonly EmbeddedFace[] {
    return (source && this.faces.get(source.file)) ?? [];
  }
}

/** `RobotoR`, `RobotoRT2` and so on, and the composite `RobotoR0`. */
function facesOf(read: FontProgram, source: FaceSource, characterCount: number): EmbeddedFace[] {
  const { name, kerningFace, isItalic } = source;
  const program = isItalic && read.italicAngle === 0 ? { ...read, italicAngle: USUAL_ITALIC_ANGLE } : read;
  const count = Math.max(1, Math.ceil(characterCount / TYPE3_CODES.length));
  const type3 = Array.from({ length: count }, (_, i) => {
    return new EmbeddedFace(program, i === 0 ? name : `${name}T${i + 1}`, kerningFace, "type3");
  });
  return [...type3, new EmbeddedFace(program, `${name}0`, kerningFace)];
}

interface NeededFont {
  readonly source: FaceSource;
  readonly characters: Set<string>;
}

function neededFonts(markups: readonly Annotation[]): NeededFont[] {
  const needed = new Map<string, NeededFont>();
  const note = (source: FaceSource, char: string) => {
    const font = needed.get(source.file) ?? { source, characters: new Set() };
    needed.set(source.file, font);
    font.characters.add(char);
  };
  for (const { text, font } of markups.flatMap(drawnTexts)) {
    const own = ownSource(font);
    for (const char of drawnLine(text)) {
      if (!isDrawn(char)) continue;
      const code = char.codePointAt(0) as number;
      if (own) note(own, char);
      if (code > HIGHEST_LATIN1) for (const source of fallbackSourcesOf(code, font.bold ?? false)) note(source, char);
    }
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
