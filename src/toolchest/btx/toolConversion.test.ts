/*
 * Tests the conversion between .btx tools and chest tools in both directions, with the dictionary
 * modules mocked. The map markups joins the mocks: a test or the mocked writer stores a markup
 * under its id, and the mocked reader finds it by raw. XFDF isn't mocked, so a group has to
 * survive as text between the two directions. The first test goes to the chest and back, the
 * second starts from chest tools with and without a markup.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { BLACK } from "@quorvel/core/geometry/colour";
import { expect, test, vi } from "vitest";
import type { ChestDocumentItem } from "../model/toolChest";
import type { BtxChild, BtxItem, BtxSequence, BtxToolSet } from "./file/btxToolSet";
import { btxSetToChestSet, chestSetToBtxSet, templateMarkupOf, toolKindOfMarkup } from "./toolConversion";

// In place of the dictionaries, a test's `raw` is the id of one of these markups.
const markups = new Map<string, Annotation>();
// Vitest moves the mock calls above the imports, before markups exists. That works because the
// factories use the map only inside functions that run later, during the tests.
vi.mock("./dictionary/syntax", () => ({
  parseMarkupDictionary: (raw: string) => new Map(Object.entries(JSON.parse(raw))),
}));
// The other exports stay real, since toolConversion also takes BTX_TYPE_PREFIX from this module.
vi.mock("./dictionary/annotationTypes", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // A raw that isn't in the map acts as a markup that can't be converted, like "lost" and "gone"
  // below.
  btxMarkupKind: ({ raw }: BtxChild) => (markups.has(raw) ? "known" : null),
}));
vi.mock("./dictionary/toMarkup", () => ({ btxAnnotationToMarkup: ({ raw }: BtxItem) => markups.get(raw) ?? null }));
vi.mock("./dictionary/measureText", () => ({ btxMeasureOf: () => "1 in = 20 ft" }));
vi.mock("./dictionary/fromMarkup", () => ({
  markupToBtxAnnotation(markup: Annotation, { name = "", mode = "drawing" } = {}) {
    if (markup.type === "text") return null;
    markups.set(markup.id, markup);
    return itemOf(markup.id, { name, mode: mode as BtxItem["mode"], type: markup.type });
  },
}));

function itemOf(raw: string, fields: Partial<BtxItem> = {}): BtxItem {
  return {
    ...{ id: raw, name: "", type: "AnnotationSquare", raw, x: 0, y: 0, index: 0, version: 1, mode: "drawing" },
    ...{ scale: null, children: [], resources: [], sequence: null, action: null, unknown: [] },
    ...fields,
  } as BtxItem;
}

const box = { x1: 0, y1: 0, x2: 40, y2: 20 };
const square = (id: string, subject = "") => createAnnotation("square", { id, page: 0, box, rotation: 0, subject });
const setOf = (...items: BtxItem[]): BtxToolSet => ({
  ...{ id: null, title: "Pipes", version: 1, baselineScale: "1:50", doScale: false, items, unknown: [] },
});

test("what can't come along is told, and the rest keeps its settings", () => {
  markups.set("main", square("main", "Valve"));
  markups.set("part", square("part"));
  // Two of the three children aren't in the map but are of one kind, so the message counts 2 and
  // names the kind once.
  const children = ["part", "lost", "lost"].map((raw, index) => ({
    ...{ type: "Bluebeam.PDF.Annotations.AnnotationFileAttachment", raw, x: 0, y: 0, index },
  }));
  const sequence: BtxSequence = {
    enabled: true,
    style: "roman-upper",
    start: 2,
    step: 3,
    reset: "page",
    renumber: false,
    id: null,
    prefix: "V-",
    suffix: "",
  };
  const action = { kind: "uri", enabled: true, id: null, uri: "https://a.example/", dms: null } as const;
  // Sixteen capitals count as no name: the first tool takes the subject "Valve" of its markup, and
  // the third, which has no markup, is told as unnamed. The last one has JSON as raw for the
  // mocked dictionary, and its type is known without the prefix too.
  const { set, skipped } = btxSetToChestSet(
    setOf(
      itemOf("main", { name: "ABCDEFGHIJKLMNOP", scale: 250, children, sequence, action }),
      itemOf("gone", { name: "Pump", type: "Bluebeam.PDF.Annotations.AnnotationMeasureCount" }),
      itemOf("gone", { name: "PONMLKJIHGFEDCBA", type: "Bluebeam.PDF.Annotations.AnnotationBRXStamp" }),
      itemOf(JSON.stringify({ C: [0, 0, 1.2] }), { type: "AnnotationMeasureDiameter" }),
    ),
  );
  expect(skipped).toEqual(["Valve (2 of its group: file attachment)", "Pump (count)", "unnamed (stamp)"]);
  expect(set).toMatchObject({ title: "Pipes", baselineScale: "1:50", doScale: false });
  const [valve, diameter] = set.items;
  // The size scale of 250 is held to the upper bound of 100, and 100 is also what goes back into
  // the file.
  expect(valve).toMatchObject({
    ...{ name: "Valve", type: "rectangle", mode: "drawing", sizeScale: 100, link: { kind: "url" } },
    sequence: { style: "RomanBig", start: 2, increment: 3, reset: "Page", renumber: false },
  });
  // The blue channel of 1.2 is clamped to 1, which gives #0000ff. There is no border entry, so the
  // width stays 2.
  expect(diameter).toMatchObject({
    ...{ name: "Diameter", type: "diameter", scale: "1 in = 20 ft", mode: "properties" },
    properties: { style: { color: "#0000ff", width: 2 } },
  });
  // The members belong to their tool's markup, and go back into the file with it.
  const back = chestSetToBtxSet(set);
  // A diameter tool has no markup, and templateMarkupOf has none for its kind, so it can't go
  // back.
  expect(back.skipped).toEqual(["Diameter"]);
  expect(back.set.items[0]).toMatchObject({ children: [{ raw: "part", index: 1 }], sequence, action, scale: 100 });
});

test("tools without a markup of their own are written in their style", () => {
  const style = { color: "#ff0000", width: 2, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter" };
  const tool = (type: ChestDocumentItem["type"], markup?: string): ChestDocumentItem => ({
    ...{ id: type, name: type, type, mode: "properties", markup },
    properties: { style, subject: "", layer: "Markups" },
  });
  const kinds = ["rectangle", "cloud", "ellipse", "line", "length", "polygon", "area", "polyline", "ink"] as const;
  // The type is left empty, so the markup alone must tell the kind. A perimeter would fail here:
  // its template comes back as polylength.
  expect(kinds.map((kind) => toolKindOfMarkup(templateMarkupOf(tool(kind))!, ""))).toEqual(kinds);
  const note = createAnnotation("text", {
    ...{ page: 0, position: { x: 0, y: 0 }, icon: "Circle", open: false, state: null, stateModel: null },
    ...{ count: null, colour: BLACK },
  });
  const path = writeXfdf([templateMarkupOf(tool("polyline"))!]);
  const items = [
    ...[tool("perimeter"), tool("count"), tool("note", writeXfdf([note]))],
    ...[tool("angle", path), tool("volume", path)],
  ];
  const { set, skipped } = chestSetToBtxSet({ id: "a", title: "A", version: 1, collapsed: false, items });
  // The count has no template, the mock refuses the note's text markup, and the volume is written
  // but loses its depth.
  expect(skipped).toEqual(["count", "note", "volume (its depth)"]);
  // For perimeter and angle the tool's kind decides the type. The volume keeps what the mock
  // gives, the type of its markup.
  expect(set.items.map(({ type, mode }) => [type, mode])).toEqual([
    ["Bluebeam.PDF.Annotations.AnnotationMeasurePerimeter", "properties"],
    ["Bluebeam.PDF.Annotations.AnnotationMeasureAngle", "properties"],
    ["polyline", "properties"],
  ]);
});
