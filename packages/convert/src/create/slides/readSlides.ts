import type { XmlElement } from "@quorvel/core/guardedXml";
import {
  attributeNamed,
  elementsNamed,
  firstNamed,
  packageRelations,
  parseSourceXml,
  relationId,
} from "../source-files/packageXml";
import { type NoteLeftOut, SLIDE_LIMITS } from "../source-files/sourceFileLimits";
import type { ZipPackage } from "../source-files/zipPackage";
import { officeChild } from "../word-reading/officeValues";

/** A slide, or one of those that lie behind slides, with the files that it refers to. */
export interface SlidePart {
  readonly root: XmlElement;
  readonly relations: ReadonlyMap<string, string>;
}

export interface Slide extends SlidePart {
  /** Its layout and the layout's master: they say where texts stand whose slide doesn't. */
  readonly behind: readonly SlidePart[];
}

/** The slides in their order; those that can't be read are left out. */
export function readSlides(source: ZipPackage, presentation: XmlElement, leftOut: NoteLeftOut): Slide[] {
  const paths = packageRelations(source, "ppt/_rels/presentation.xml.rels", "ppt");
  const parts = new Map<string, SlidePart | null>();
  const partAt = (path: string) => {
    if (!parts.has(path)) parts.set(path, readPart(source, path));
    return parts.get(path) ?? null;
  };
  const partBehind = (part: SlidePart | null, folder: string) => {
    const path = part && [...part.relations.values()].find((target) => target.includes(`/${folder}/`));
    return path ? partAt(path) : null;
  };
  const entries = [...elementsNamed(presentation, "sldId")];
  return [...new Set(entries.map((entry) => paths.get(relationId(entry)) ?? ""))].flatMap((path, at) => {
    const slide = at < SLIDE_LIMITS.slides ? partAt(path) : null;
    if (!slide) {
      leftOut("slide");
      return [];
    }
    const layout = partBehind(slide, "slideLayouts");
    const behind = [layout, partBehind(layout, "slideMasters")].filter((part) => part !== null);
    return [{ ...slide, behind }];
  });
}

function readPart(source: ZipPackage, path: string): SlidePart | null {
  const bytes = source.read(path);
  if (!bytes) return null;
  const [, folder = "", name = ""] = /^(?:(.*)\/)?([^/]*)$/.exec(path) ?? [];
  return { root: parseSourceXml(bytes), relations: packageRelations(source, `${folder}/_rels/${name}.rels`, folder) };
}

/** The placeholders that titles go into have two names. */
const placeholderType = (element: XmlElement) =>
  attributeNamed(element, "type")?.replace("ctrTitle", "title") ?? "body";

/** Where the parts behind a slide put one of its texts. */
export function placeBehind(shape: XmlElement, behind: readonly SlidePart[]): XmlElement | null {
  const wanted = firstNamed(shape, "ph");
  if (!wanted) return null;
  const [type, index] = [placeholderType(wanted), attributeNamed(wanted, "idx")];
  for (const { root } of behind) {
    const places = [...elementsNamed(root, "sp")].flatMap((place) => {
      const [element, xfrm] = [firstNamed(place, "ph"), officeChild(officeChild(place, "spPr"), "xfrm")];
      return element && xfrm ? [{ element, xfrm }] : [];
    });
    const found =
      places.find(({ element }) => index !== null && attributeNamed(element, "idx") === index) ??
      places.find(({ element }) => placeholderType(element) === type);
    if (found) return found.xfrm;
  }
  return null;
}
