/*
 * Checks the rules for layer visibility at three levels: plain memberships, values read through a
 * small model, and real PDF documents. The first two share one table of states, in which an id
 * that is missing counts as unknown. The tests on files share one document, so its groups are
 * registered once and the printing test adds its page and layer settings to it.
 */
import {
  loadPdfAsIs,
  PDFDocument,
  PDFName,
  type PDFRef,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { describe, expect, test } from "vitest";
import { type ContentNode, optionalContentVisible } from "./optional-content/contentVisibility";
import { hiddenByLayers, isMembershipVisible, type OptionalContentMembership } from "./optional-content/membership";
import { withPrintLayers } from "./optional-content/printLayers";
import { layerIdOf, layerReadBudget, readOptionalContent } from "./optional-content/readMembership";

const STATES: Record<string, boolean> = { on: true, off: false };
const lookup = (id: string) => STATES[id];

// The row with ids off and the expression Not off shows that an expression wins: by its ids alone
// it would be hidden. In the last row Or over off gives false, which makes the And around it
// false.
test.each<[membership: Partial<Extract<OptionalContentMembership, { type: "OCMD" }>>, visible: boolean]>([
  [{ ids: ["off", "unknown"] }, true],
  [{ ids: ["off", "off"] }, false],
  [{ ids: [] }, true],
  [{ ids: ["on", "off"], policy: "AllOn" }, false],
  [{ ids: ["on"], policy: "AnyOff" }, false],
  [{ ids: ["off"], policy: "AllOff" }, true],
  [{ ids: ["off"], expression: { op: "Not", args: ["off"] } }, true],
  [{ expression: { op: "Not", args: ["on"] } }, false],
  [{ expression: { op: "And", args: ["unknown", "off"] } }, true],
  [{ expression: { op: "And", args: ["on", { op: "Or", args: ["off"] }] } }, false],
])("judges %j", (membership, visible) => {
  // Rows name only what they are about; without a policy they test AnyOn, and without ids or
  // expression the membership is empty.
  const whole = { type: "OCMD", ids: [], policy: "AnyOn", expression: null, ...membership } as const;
  expect(isMembershipVisible(whole, lookup)).toBe(visible);
  // The same verdict seen from the other side: a visible membership must not put its key into the
  // hidden set.
  expect(hiddenByLayers(new Map([["a", whole]]), lookup).size).toBe(visible ? 0 : 1);
});

/** Groups are texts, names begin with "/", lists are lists. */
type Value = string | readonly Value[] | { readonly groups?: readonly Value[]; readonly expression?: Value };
/**
 * The policy is null throughout, so groups are judged as AnyOn.
 */
const model = {
  groupVisible: lookup,
  read(value: Value): ContentNode<Value, string> {
    if (typeof value === "string") {
      return value.startsWith("/") ? { kind: "name", name: value.slice(1) } : { kind: "group", id: value };
    }
    if ("length" in value) return { kind: "array", items: value };
    return { kind: "membership", groups: value.groups, policy: null, expression: value.expression };
  },
};

// An unknown operator at the top hands over to the groups, here off and therefore hidden. The same
// kind of operator nested in And counts as true, so that row is visible. The last row has one
// group more than the limit of 1000, which makes it visible and truncated although all its groups
// are off.
test.each<[value: Value, visible: boolean, truncated?: boolean]>([
  ["off", false],
  ["unknown", true],
  [{ groups: ["off"], expression: ["/Maybe", "on"] }, false],
  [{ expression: ["/Not", ["/Or", "off", "on"]] }, false],
  [{ expression: ["/And", "on", ["/Odd", "off"]] }, true],
  [{ groups: Array.from({ length: 1001 }, () => "off") }, true, true],
])("judges content %#", (value, visible, truncated = false) => {
  expect(optionalContentVisible(model, value)).toEqual({ visible, truncated });
});

describe("in a file", async () => {
  const document = await PDFDocument.create();
  const { context } = document;
  const group = (name: string, more = {}) =>
    context.register(context.obj({ Type: "OCG", Name: textString(name), ...more }));
  const [walls, doors] = [group("Walls"), group("Doors", { Usage: { Print: { PrintState: "OFF" } } })];
  const [wallsId, doorsId] = [walls, doors].map(layerIdOf);
  // A reference passed as `content` stays a reference in the OC entry, while a plain object
  // becomes a direct dictionary. The tests need both forms.
  const read = (content: object | PDFRef) =>
    readOptionalContent(document, context.obj({ OC: context.obj(content as never) }));

  test("memberships are read", () => {
    // The reference is reserved before the array exists, because the array has to contain it.
    const circle = context.nextRef();
    context.assign(circle, context.obj(["Or", circle, doors]));
    const expected = {
      type: "OCMD",
      ids: [wallsId, doorsId],
      policy: "AllOff",
      expression: { op: "Or", args: [doorsId] },
    };
    expect(read(walls)).toEqual({ type: "OCG", id: wallsId });
    expect(read({ Type: "OCG" })).toBeNull();
    // The 5 is no reference and drops out of the ids. The circle drops out of its own operands,
    // which leaves Or with the doors alone.
    expect(read({ Type: "OCMD", OCGs: [walls, 5, doors], P: "AllOff", VE: circle })).toEqual(expected);
    // With nothing left to read, even a proper layer reads as null.
    const budget = { ...layerReadBudget(), left: 0 };
    expect(readOptionalContent(document, context.obj({ OC: walls }), budget)).toBeNull();
  });

  test("printing leaves out what doesn't print", async () => {
    const page = document.addPage();
    page.node.set(PDFName.of("Annots"), context.obj([{ OC: walls }, { OC: doors }, {}]));
    const plain = await savePdfAsIs(document);
    const layers = [{ id: doorsId, name: "Doors", visible: true }];
    // The catalog has no layers yet, so the very same array must come back, not an equal copy.
    expect(await withPrintLayers(plain, layers)).toBe(plain);

    // The layer settings are set anew and the document is saved for each call, so one call's print
    // changes don't reach the next.
    const printed = async (states: object[]) => {
      const defaults = { Name: textString("D"), AS: states };
      document.catalog.set(PDFName.of("OCProperties"), context.obj({ OCGs: [walls, doors], D: defaults } as never));
      return loadPdfAsIs(await withPrintLayers(await savePdfAsIs(document), layers));
    };
    const listsIn = (file: PDFDocument) => String(file.catalog.get(PDFName.of("OCProperties")));
    const automatic = { Event: "Print", Category: ["Print"], OCGs: [doors] };

    // The viewer shows the doors, but the file switches them for print and they ask for OFF. Their
    // annotation goes; the one on the walls and the one without a layer stay.
    const paper = await printed([automatic]);
    expect(paper.getPage(0).node.Annots()?.size()).toBe(2);
    expect(listsIn(paper)).toContain(`/ON [ ${walls} ]\n/OFF [ ${doors} ]`);

    // What a layer asks for counts only where the file switches it for paper, and no reader shall take it for more.
    const asShown = await printed([{ ...automatic, Event: "View" }]);
    // With the event View nothing is switched for print, so the viewer's state counts and all
    // three annotations stay.
    expect(asShown.getPage(0).node.Annots()?.size()).toBe(3);
    expect(listsIn(asShown)).toContain(`/ON [ ${walls} ${doors} ]`);
    // The doors now print, so their wish for OFF contradicts the lists and must be gone from the
    // group.
    expect(String(asShown.context.lookup(doors))).not.toContain("PrintState");
  });
});
