/*
 * Builds a presentation in memory in which a slide shows its page as one picture, without any text
 * of the page. `toPptx` lists the parts of the package: content types, presentation, master, one
 * blank layout, theme, and then what `slideParts` gives for each page. Parts find each other
 * through relation ids, which `relations` numbers by position, so the order of each relation list
 * must match the `rId` numbers written in the XML. The size of the first page sets the slide size
 * and the scale for the whole presentation.
 */
import type { PageReading } from "../../reading/pageRecord";
import { contentTypes, OFFICE_RELATIONS, officePackage, type PackagePart, relations, XML_HEAD } from "../officePackage";
import { THEME } from "./slideTheme";

const MAIN = "http://schemas.openxmlformats.org/presentationml/2006/main";
const DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main";
const NAMESPACES = `xmlns:a="${DRAWING}" xmlns:r="${OFFICE_RELATIONS}" xmlns:p="${MAIN}"`;
const TYPE = "application/vnd.openxmlformats-officedocument";

/** The format's unit. */
const EMU_PER_POINT = 12_700;
/**
 * Stands in for the first page when there are none, so that the presentation still has a size.
 */
const PLAIN_SLIDE = { width: 720, height: 540 };
/** In points: presentations have no larger slides, so that those of larger sheets are smaller copies. */
const MAX_SLIDE_SIDE = 4032;
/**
 * The format reserves slide ids below 256, and wants ids of masters and layouts from 2^31 on.
 */
const FIRST_SLIDE_ID = 256;
const MASTER_ID = 2_147_483_648;

const COLOUR_MAP =
  '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>';
/**
 * An empty transform: the group around a slide's shapes neither moves nor scales them.
 */
const NO_TRANSFORM =
  '<a:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm>';

/** Writes pages that carry their pictures as a presentation with a slide for each. */
export function toPptx(pages: readonly PageReading[]): Uint8Array {
  // These paths must be the same as those in the presentation's relations and in `slideParts`; a
  // slide without its content type makes the package invalid.
  const slides = pages.map((_, index) => `ppt/slides/slide${index + 1}.xml`);
  return officePackage([
    contentTypes([
      ["ppt/presentation.xml", `${TYPE}.presentationml.presentation.main+xml`],
      ["ppt/slideMasters/slideMaster1.xml", `${TYPE}.presentationml.slideMaster+xml`],
      ["ppt/slideLayouts/slideLayout1.xml", `${TYPE}.presentationml.slideLayout+xml`],
      ["ppt/theme/theme1.xml", `${TYPE}.theme+xml`],
      ...slides.map((path) => [path, `${TYPE}.presentationml.slide+xml`] as const),
    ]),
    relations("_rels/.rels", [["officeDocument", "ppt/presentation.xml"]]),
    ["ppt/presentation.xml", presentationXml(pages)],
    relations("ppt/_rels/presentation.xml.rels", [
      ["slideMaster", "slideMasters/slideMaster1.xml"],
      ["theme", "theme/theme1.xml"],
      ...pages.map((_, index) => ["slide", `slides/slide${index + 1}.xml`] as const),
    ]),
    [
      "ppt/slideMasters/slideMaster1.xml",
      `${XML_HEAD}<p:sldMaster ${NAMESPACES}>${shapes("")}${COLOUR_MAP}<p:sldLayoutIdLst><p:sldLayoutId id="${MASTER_ID + 1}" r:id="rId1"/></p:sldLayoutIdLst></p:sldMaster>`,
    ],
    relations("ppt/slideMasters/_rels/slideMaster1.xml.rels", [
      ["slideLayout", "../slideLayouts/slideLayout1.xml"],
      ["theme", "../theme/theme1.xml"],
    ]),
    [
      "ppt/slideLayouts/slideLayout1.xml",
      `${XML_HEAD}<p:sldLayout ${NAMESPACES} type="blank">${shapes("", "Blank")}</p:sldLayout>`,
    ],
    relations("ppt/slideLayouts/_rels/slideLayout1.xml.rels", [["slideMaster", "../slideMasters/slideMaster1.xml"]]),
    ["ppt/theme/theme1.xml", THEME],
    ...pages.flatMap((page, index) => slideParts(page, index, slideScale(pages))),
  ]);
}

/**
 * Sizes must be whole numbers in the format: 720 points become 9,144,000.
 */
function emu(points: number): number {
  return Math.round(points * EMU_PER_POINT);
}

/**
 * One scale for all pages, so that they keep their sizes relative to each other. Small pages
 * aren't enlarged: a first page of 8064 by 4000 points gives 0.5, one of 595 by 842 gives 1.
 */
function slideScale(pages: readonly PageReading[]): number {
  const { width, height } = pages[0] ?? PLAIN_SLIDE;
  return Math.min(1, MAX_SLIDE_SIDE / Math.max(width, height));
}

function presentationXml(pages: readonly PageReading[]): string {
  const { width, height } = pages[0] ?? PLAIN_SLIDE;
  const scale = slideScale(pages);
  const [across, down] = [emu(width * scale), emu(height * scale)];
  // Slides start at rId3, since the master and the theme come first in the presentation's
  // relations. The first slide thus has id 256 and rId3, the second 257 and rId4.
  const ids = pages.map((_, index) => `<p:sldId id="${FIRST_SLIDE_ID + index}" r:id="rId${index + 3}"/>`).join("");
  // Without pages `ids` is an empty string, which leaves the slide list out instead of writing an
  // empty one.
  return [
    `${XML_HEAD}<p:presentation ${NAMESPACES}>`,
    `<p:sldMasterIdLst><p:sldMasterId id="${MASTER_ID}" r:id="rId1"/></p:sldMasterIdLst>`,
    ids && `<p:sldIdLst>${ids}</p:sldIdLst>`,
    `<p:sldSz cx="${across}" cy="${down}"/><p:notesSz cx="${down}" cy="${across}"/></p:presentation>`,
  ].join("");
}

/** The contents of a slide, or of what slides are made from. */
function shapes(content: string, name?: string): string {
  // The group takes shape id 1, which is why the picture in `slideParts` has 2.
  const group = `<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr>${NO_TRANSFORM}</p:grpSpPr>`;
  return `<p:cSld${name ? ` name="${name}"` : ""}><p:spTree>${group}${content}</p:spTree></p:cSld>`;
}

/**
 * Gives the slide, its relations and, if the page has a picture, the image file. A page without
 * one becomes an empty slide, and its relations then name the layout alone.
 */
function slideParts({ width, height, picture }: PageReading, index: number, scale: number): PackagePart[] {
  const number = index + 1;
  const size = `cx="${emu(width * scale)}" cy="${emu(height * scale)}"`;
  const look = `<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>`;
  // `rId2` is the image, second after the layout in the slide's relations. The picture fills the
  // page's scaled size from the top left corner.
  const shown = `<p:pic><p:nvPicPr><p:cNvPr id="2" name="Page ${number}"/><p:cNvPicPr><a:picLocks noChangeAspect="1"/></p:cNvPicPr><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId2"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>${look}</p:pic>`;
  const layout = ["slideLayout", "../slideLayouts/slideLayout1.xml"] as const;
  const media = `media/page${number}.png`;
  return [
    [`ppt/slides/slide${number}.xml`, `${XML_HEAD}<p:sld ${NAMESPACES}>${shapes(picture ? shown : "")}</p:sld>`],
    relations(`ppt/slides/_rels/slide${number}.xml.rels`, picture ? [layout, ["image", `../${media}`]] : [layout]),
    ...(picture ? [[`ppt/${media}`, picture.bytes] as const] : []),
  ];
}
