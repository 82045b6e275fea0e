/*
 * Converts the bytes of a presentation to those of a PDF with one page for each slide that could
 * be read. The package is opened and its slides are read first, then their texts decide which
 * fonts are needed, and only then are the pages drawn. All pages share one document, one set of
 * faces and one store of pictures, so the faces are finished after the last page and before
 * saving.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { CreatedPage } from "./faces/createdPage";
import { buildFaceSet, type CreatedFileOptions } from "./faces/faceSet";
import { readSlides, type Slide } from "./slides/readSlides";
import { EMU_PER_POINT, IDENTITY, SlideDrawing } from "./slides/slideDrawing";
import { DocumentPictures, newDocument } from "./source-files/newDocument";
import { elementsNamed, firstNamed, parseSourceXml } from "./source-files/packageXml";
import { CreateError, noteNothing } from "./source-files/sourceFileLimits";
import { ZipPackage } from "./source-files/zipPackage";
import { officeNumber } from "./word-reading/officeValues";
import { officePlainText } from "./word-reading/paragraphRuns";

const USUAL_SIZE = { cx: 9_144_000, cy: 6_858_000 };

/** Draws each slide of a presentation as a page: its pictures, texts and tables. */
export async function pdfFromPptx(bytes: Uint8Array, options: CreatedFileOptions = {}): Promise<Uint8Array> {
  const source = ZipPackage.open(bytes);
  const main = source?.read("ppt/presentation.xml");
  if (!source || !main) throw new CreateError("The file is not a PowerPoint presentation (no ppt/presentation.xml).");
  const presentation = parseSourceXml(main);
  const size = firstNamed(presentation, "sldSz");
  const side = (name: "cx" | "cy") => {
    // A missing size falls back to 9,144,000 by 6,858,000 units, which is 720 by 540 points. The
    // clamp keeps odd sizes between 72 and 14,400 points a side.
    return clamp((officeNumber(size, name) ?? USUAL_SIZE[name]) / EMU_PER_POINT, 72, 14_400);
  };
  const [width, height] = [side("cx"), side("cy")];
  const { leftOut = noteNothing } = options;
  const slides = readSlides(source, presentation, leftOut);

  const document = await newDocument();
  const faces = await buildFaceSet(document, textsOf(slides), options);
  const pictures = new DocumentPictures(document, leftOut);
  const files = new Map<string, Uint8Array | null>();
  const fileAt = (path: string) => {
    // Asks `has` rather than looking at the value, because a file that couldn't be read is
    // remembered as null and not looked for again.
    if (!files.has(path)) files.set(path, source.read(path));
    return files.get(path) ?? null;
  };
  for (const { root, relations, behind } of slides) {
    const page = new CreatedPage(document, width, height);
    const pictureOf = (id: string) => fileAt(relations.get(id) ?? "");
    const tree = firstNamed(root, "spTree");
    const drawing = new SlideDrawing({ page, width, height, faces, pictures, pictureOf, behind, leftOut });
    if (tree) await drawing.shapes(tree, IDENTITY, 0);
    page.finish();
  }
  // Without a readable slide the PDF still gets one blank page.
  if (slides.length === 0) new CreatedPage(document, width, height).finish();
  faces.finish();
  return savePdfAsIs(document);
}

function* textsOf(slides: readonly Slide[]): Generator<string> {
  // Texts of layouts and masters aren't gathered, since those parts only lend places and are not
  // drawn.
  for (const { root } of slides) for (const text of elementsNamed(root, "t")) yield officePlainText(text);
}
