/*
 * Converts links between records and XFDF elements, and changes the destination inside a stored
 * element without reading it into a record. Writing nests the target as OnActivation, Action and
 * one element for its kind; reading goes down the same path and gives null as soon as the page,
 * the rectangle or the target can't be read. Addresses and file paths are checked while reading,
 * whereas writing takes the record as it is. Names are compared by their local part in lower case,
 * so the names looked for here have to be lower-case, too.
 */
import type { Quad, Rect } from "../geometry/geometry";
import { quadsFromQuadPoints, quadsToQuadPoints } from "../geometry/quad";
import { rectFromArray } from "../geometry/rect";
import { childElements, childNamed, localName, makeElement, type XmlElement } from "../guardedXml";
import { checkLinkAddress, isRelativePdfPath } from "./linkAddress";

/**
 * Null leaves a value open. A place with neither x nor y is written as Fit, so its zoom is lost
 * and it is read back as null.
 */
export interface PagePlace {
  readonly x: number | null;
  readonly y: number | null;
  readonly zoom: number | null;
}

/** Where a link leads; pages are counted from 0. */
export type LinkTarget =
  | { readonly kind: "uri"; readonly uri: string }
  /** NextPage, PrevPage, FirstPage, LastPage, or another name kept as it is. */
  | { readonly kind: "named"; readonly name: string }
  | { readonly kind: "remote"; readonly file: string; readonly page: number }
  | { readonly kind: "page"; readonly page: number; readonly at: PagePlace | null };

export interface LinkRecord {
  /**
   * Written as the "name" attribute.
   */
  readonly id: string;
  readonly page: number;
  readonly rect: Rect;
  /**
   * Missing, not empty, when a link is read without usable "coords".
   */
  readonly quads?: readonly Quad[];
  readonly target: LinkTarget;
  /** A link of the file's own, or one drawn as a markup. */
  readonly source: "pdf" | "markup";
}

/** Pages of another file can't be counted, so a number beyond this is taken for damage. */
export const MAX_REMOTE_PAGE = 100_000;

export function isLinkElement(element: XmlElement): boolean {
  return localName(element.name) === "link";
}

/**
 * `source` is not written: whatever is read back counts as "markup".
 */
export function linkToXfdf(link: LinkRecord, extraAttributes: readonly (readonly [string, string])[] = []): XmlElement {
  const { x1, y1, x2, y2 } = link.rect;
  const trigger = makeElement("Action", [["Trigger", "U"]], [targetElement(link.target)]);
  return makeElement(
    "link",
    [
      ["page", String(link.page)],
      ["rect", numberList([x1, y1, x2, y2])],
      ["name", link.id],
      ["flags", "print"],
      ["coords", link.quads?.length ? numberList(quadsToQuadPoints(link.quads)) : undefined],
      ...extraAttributes,
    ],
    [makeElement("OnActivation", [], [trigger])],
  );
}

/**
 * Each kind has to return here, as there is no default.
 */
function targetElement(target: LinkTarget): XmlElement {
  switch (target.kind) {
    case "uri":
      return makeElement("URI", [["Name", target.uri]], []);
    case "named":
      return makeElement("Named", [["Name", target.name]], []);
    case "remote":
      return makeElement(
        "GoToR",
        [
          ["File", target.file],
          ["Page", String(target.page)],
        ],
        [],
      );
    // The page stands on the place within Dest, whereas a remote target carries it on the action
    // itself.
    case "page":
      return makeElement("GoTo", [], [makeElement("Dest", [], [placeElement(target.page, target.at)])]);
  }
}

function placeElement(page: number, at: PagePlace | null): XmlElement {
  const pagePair = ["Page", String(page)] as const;
  // One known coordinate is enough for XYZ: x 10.5 with y null writes Left and leaves Top
  // undefined.
  if (!at || (at.x === null && at.y === null)) return makeElement("Fit", [pagePair], []);
  return makeElement(
    "XYZ",
    [
      pagePair,
      ["Left", at.x === null ? undefined : rounded(at.x)],
      ["Top", at.y === null ? undefined : rounded(at.y)],
      ["Zoom", at.zoom !== null && at.zoom > 0 ? rounded(at.zoom) : undefined],
    ],
    [],
  );
}

/**
 * Three decimals at most: 30.1254 becomes "30.125". NaN becomes "0".
 */
function rounded(value: number): string {
  return String(Math.round(value * 1000) / 1000 || 0);
}

function numberList(values: readonly number[]): string {
  return values.map(rounded).join(",");
}

/** Null for anything that is not a link with a page, a rectangle and a safe target. */
export function linkFromXfdf(element: XmlElement): LinkRecord | null {
  if (!isLinkElement(element)) return null;
  const page = pageNumber(attribute(element, "page"));
  const edges = finiteNumbers(attribute(element, "rect"));
  const target = readTarget(element);
  // The length test also refuses a missing rectangle or one with a broken number, for which
  // `edges` is null.
  if (page === null || edges?.length !== 4 || !target) return null;
  const coords = finiteNumbers(attribute(element, "coords"));
  // A quad takes eight numbers, so 16 give two quads and 12 give none. Bad coordinates cost the
  // link only its quads.
  const quads = coords && coords.length >= 8 && coords.length % 8 === 0 ? quadsFromQuadPoints(coords) : null;
  // An empty name counts as missing, too. The substitute is the same at each reading, but two
  // unnamed links with the same page and rectangle share it.
  const id = attribute(element, "name") || `link-${page}-${edges.join("-")}`;
  return { id, page, rect: rectFromArray(edges), ...(quads && { quads }), target, source: "markup" };
}

/** The same link to another page of its drawing. */
export function linkWithPage(element: XmlElement, page: number, isDestination = false): XmlElement {
  // Only a page directly on a child of Dest is changed. The page that the link itself lies on and
  // the page of a remote file stay.
  const isPage = ({ name }: XmlElement["attributes"][number]) => isDestination && localName(name) === "page";
  // Handed down to the children, as an element can't tell what it stands in.
  const isWithin = localName(element.name) === "dest";
  return {
    ...element,
    attributes: element.attributes.map((stored) => (isPage(stored) ? { ...stored, value: String(page) } : stored)),
    children: element.children.map((child) =>
      typeof child === "string" ? child : linkWithPage(child, page, isWithin),
    ),
  };
}

/** The same link to another place of its drawing. */
export function linkToPlace(element: XmlElement, page: number, at: PagePlace): XmlElement {
  // Whatever Dest held is replaced, so a Fit can become an XYZ. A link without Dest comes back as
  // an equal copy.
  if (localName(element.name) === "dest") return { ...element, children: [placeElement(page, at)] };
  const children = element.children.map((child) => (typeof child === "string" ? child : linkToPlace(child, page, at)));
  return { ...element, children };
}

function readTarget(element: XmlElement): LinkTarget | null {
  const activation = childNamed(element, "OnActivation");
  const action = activation && childNamed(activation, "Action");
  if (!action) return null;
  // The first action that can be read wins; those before it that can't are passed over.
  for (const child of childElements(action)) {
    const target = readAction(child);
    if (target) return target;
  }
  return null;
}

function readAction(action: XmlElement): LinkTarget | null {
  switch (localName(action.name)) {
    case "uri": {
      const check = checkLinkAddress(attribute(action, "name") ?? "");
      return check.ok ? { kind: "uri", uri: check.uri } : null;
    }
    case "named": {
      const name = attribute(action, "name");
      return name ? { kind: "named", name } : null;
    }
    case "gotor": {
      const file = attribute(action, "file") ?? "";
      const page = pageNumber(attribute(action, "page"));
      // The highest page accepted is 99,999, counted from 0.
      return page !== null && page < MAX_REMOTE_PAGE && isRelativePdfPath(file) ? { kind: "remote", file, page } : null;
    }
    case "goto":
      return readDestination(action);
    default:
      return null;
  }
}

function readDestination(action: XmlElement): LinkTarget | null {
  const destination = childNamed(action, "Dest");
  for (const place of destination ? childElements(destination) : []) {
    const page = pageNumber(attribute(place, "page"));
    if (page === null) continue;
    // Of any other kind of place only the page is kept.
    if (localName(place.name) !== "xyz") return { kind: "page", page, at: null };
    const at = { x: coordinate(place, "left"), y: coordinate(place, "top"), zoom: coordinate(place, "zoom") };
    return { kind: "page", page, at };
  }
  return null;
}

/** Other programs write these names with a prefix or in another case. */
function attribute(element: XmlElement, name: string): string | null {
  // The first match counts if a name occurs twice with different prefixes or case.
  return element.attributes.find((candidate) => localName(candidate.name) === name)?.value ?? null;
}

function pageNumber(text: string | null): number | null {
  // Digits only, so "-1" and "1.5" give null, and at most nine of them, which a number holds
  // exactly.
  return text !== null && /^\s*\d{1,9}\s*$/.test(text) ? Number(text) : null;
}

function coordinate(element: XmlElement, name: string): number | null {
  const text = attribute(element, name)?.trim();
  // The text is tested, not the number, so "0" stays a coordinate while an empty text gives null.
  return text && Number.isFinite(Number(text)) ? Number(text) : null;
}

function finiteNumbers(text: string | null): number[] | null {
  // Empty pieces, as from a comma at the end, have to go first: Number would turn them into 0.
  const numbers = (text ?? "")
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number);
  // One broken number voids the whole list, as the others would move to wrong positions.
  return numbers.length > 0 && numbers.every(Number.isFinite) ? numbers : null;
}
