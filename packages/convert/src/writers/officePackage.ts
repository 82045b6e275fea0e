import { type Zippable, zipSync } from "fflate";

export const XML_HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';

const RELATIONS = "http://schemas.openxmlformats.org/package/2006/relationships";
const CONTENT_TYPES = "http://schemas.openxmlformats.org/package/2006/content-types";
/** Begins the names of relation types, and is the namespace of the ids that refer to relations. */
export const OFFICE_RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

/** A file of an Office package: its path and what it holds. */
export type PackagePart = readonly [path: string, content: string | Uint8Array];

/** Packs the parts in their order. Pictures are packed already. */
export function officePackage(parts: readonly PackagePart[]): Uint8Array {
  const encoder = new TextEncoder();
  const entries: Zippable = {};
  for (const [path, content] of parts) {
    entries[path] = typeof content === "string" ? encoder.encode(content) : [content, { level: 0 }];
  }
  return zipSync(entries, { level: 6 });
}

/** Says what kind each part is; `overrides` are paths and types. */
export function contentTypes(overrides: readonly (readonly [path: string, type: string])[]): PackagePart {
  const defaults = [
    ["rels", "application/vnd.openxmlformats-package.relationships+xml"],
    ["xml", "application/xml"],
    ["png", "image/png"],
  ].map(([ending, type]) => `<Default Extension="${ending}" ContentType="${type}"/>`);
  const parts = overrides.map(([path, type]) => `<Override PartName="/${path}" ContentType="${type}"/>`);
  const types = [...defaults, ...parts].join("");
  return ["[Content_Types].xml", `${XML_HEAD}<Types xmlns="${CONTENT_TYPES}">${types}</Types>`];
}

/** What a part refers to: kinds and paths, numbered rId1, rId2 and so on. */
export function relations(path: string, targets: readonly (readonly [kind: string, target: string])[]): PackagePart {
  const rows = targets.map(
    ([kind, target], index) =>
      `<Relationship Id="rId${index + 1}" Type="${OFFICE_RELATIONS}/${kind}" Target="${target}"/>`,
  );
  return [path, `${XML_HEAD}<Relationships xmlns="${RELATIONS}">${rows.join("")}</Relationships>`];
}
