/*
 * Checks layer ids and the moving, merging, flattening and configuring of layers on small PDFs
 * built in memory. Most cases build a file with the layers A, B and C as objects 10 to 12, run one
 * operation and compare the text of the resulting objects. That text shows layers by name instead
 * of by reference, so expectations read like "A [ B ]". Refused or needless operations are checked
 * by their error or by the bytes coming back as they were.
 */
import { wishOf } from "@quorvel/annotations/pdf/optional-content/automaticStates";
import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { describe, expect, test } from "vitest";
import { decodedStreamBytes, pageContentStreams } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import { loadPdf } from "../frame/loadAndSavePdf";
import { LayerStates } from "../hidden-information/layerStates";
import { testPage, testPdf, testStream } from "../testPdfs";
import { applyLayerConfig, applyLayerVisibility, readLayerConfigs } from "./layerConfigs";
import { flattenLayers, mergeLayers, moveLayer } from "./layerEdits";
import { layerRefOf } from "./layerIds";

/**
 * Names have to be one character long, or the text helper won't put them in place of the
 * references.
 */
const LAYERS = { 10: "<< /Type /OCG /Name (A) >>", 11: "<< /Type /OCG /Name (B) >>", 12: "<< /Type /OCG /Name (C) >>" };

/**
 * The configuration text goes inside D and the others beside it. Objects given here replace the
 * usual page or layers of the same number.
 */
function layered(configuration: string, objects: Readonly<Record<number, string>> = {}, others = "") {
  const properties = `/OCGs [10 0 R 11 0 R 12 0 R] /D << ${configuration} >> ${others}`;
  return testPdf({ 3: testPage(), ...LAYERS, ...objects }, `/OCProperties << ${properties} >>`);
}

/** All objects, streams decoded, with the layers by their names. */
async function contentsOf(bytes: Uint8Array): Promise<string> {
  // Every file whose text is looked at must also pass the check for faults.
  expect(faultsOf(bytes)).toBe("");
  const document = await loadPdf(bytes);
  const objects = document.context.enumerateIndirectObjects();
  let text = objects
    .map(([, object]) => {
      const [stream] = pageContentStreams(document, object);
      return `${object} ${stream ? contentText(decodedStreamBytes(stream, 9999)!) : ""}`;
    })
    .join("\n")
    .replace(/\s+/g, " ");
  // Turns "10 0 R" into "A" wherever it stands. Objects without a one-character name keep their
  // number, such as the list 20 0 R. A layer that was deleted has no object to take a name from,
  // so a reference left behind would still show as a number.
  for (const [ref, object] of objects) {
    const [, name] = /\/Name \((\w)\)/.exec(String(object)) ?? [];
    if (name) text = text.replaceAll(String(ref), name);
  }
  return text;
}

// A missing generation means 0, and text of another form or with a number of eleven digits gives
// null.
test.each([
  ["12R", [12, 0]],
  ["12R3", [12, 3]],
  ["12 0 R", null],
  ["R12", null],
  ["12345678901R", null],
])("the group that %j names", (id, expected) => {
  const ref = layerRefOf(id);
  expect(ref && [ref.objectNumber, ref.generationNumber]).toEqual(expected);
});

describe("moving", () => {
  // Object 20 is a list with a heading that the order can name by reference, to check that such a
  // group counts as well as one written in place.
  const order = (entries: string) => layered(`/Order [${entries}]`, { 20: "[(Apart) 11 0 R]" });

  // A plain list behind a layer moves with it, but a list with a heading is a unit of its own.
  // Moving swaps two units: A by 2 in A B C gives C B A, not B C A. In the last case only C is
  // listed, so A and B are first added behind it, and A then changes places with C.
  test.each([
    ["10 0 R [11 0 R] 12 0 R", "12R", -1, "C A [ B ]"],
    ["10 0 R [11 0 R] 12 0 R", "10R", 1, "C A [ B ]"],
    ["10 0 R [(Group) 11 0 R] 12 0 R", "label:1", 1, "A C [ (Group) B ]"],
    ["[(One) 10 0 R 11 0 R] 12 0 R", "11R", -1, "[ (One) B A ] C"],
    ["10 0 R 11 0 R 12 0 R", "10R", 2, "C B A"],
    ["20 0 R [(Group) 12 0 R] 10 0 R", "label:2", 1, "20 0 R A [ (Group) C ]"],
    ["12 0 R", "10R", -1, "A C B"],
  ])("[%s]: %s by %i", async (before, target, delta, after) => {
    const { bytes, moved } = await moveLayer(order(before), target, delta);
    expect(moved).toBe(true);
    expect(await contentsOf(bytes)).toContain(`/Order [ ${after} ]`);
  });

  // In turn: already first, already last, no such layer, no group with a heading, and neither form
  // of target. The order lists all three layers, so there is nothing to add before a second try.
  test.each([
    ["10R", -1],
    ["12R", 1],
    ["99R", 1],
    ["label:1", 1],
    ["other", 1],
  ])("%s by %i gives the very bytes", async (target, delta) => {
    const bytes = order("10 0 R 11 0 R 12 0 R");
    const result = await moveLayer(bytes, target, delta);
    expect(result).toEqual({ bytes, moved: false });
    // Equal content isn't enough here: it must be the same array, which shows that nothing was
    // saved again.
    expect(result.bytes).toBe(bytes);
  });
});

describe("merging", () => {
  // References to B and C stand in a page's properties, in a membership's OCGs, and in its
  // expression at two depths.
  const bytes = layered("/ON [10 0 R 11 0 R] /OFF [12 0 R] /Order [10 0 R [11 0 R 12 0 R]]", {
    3: testPage("/Resources << /Properties << /P 11 0 R /Q 13 0 R >> >>"),
    13: "<< /Type /OCMD /VE [/Or 11 0 R [/Not 12 0 R]] /OCGs 12 0 R >>",
  });

  test("what was drawn in the merged layers belongs to the other one", async () => {
    // The target among the ids and the unreadable "x" are passed over without an error.
    const { bytes: merged, repointed } = await mergeLayers(bytes, ["11R", "12R", "10R", "x"], "10R");
    const text = await contentsOf(merged);
    // One in the page's properties, two in the expression and one in the membership's OCGs.
    // Entries taken off the ON, OFF and Order lists don't count.
    expect(repointed).toBe(4);
    expect(text).not.toMatch(/\((?:B|C)\)/);
    expect(text).toMatch(/\/VE \[ \/Or A \[ \/Not A \] \]/);
    // Merged layers are taken off these lists, not replaced by A, so A isn't listed twice. The
    // emptied list below A stays.
    expect(text).toMatch(/\/ON \[ A \] \/OFF \[ \] \/Order \[ A \[ \] \]/);
  });

  // "x" isn't an id, and 13 is a membership, not a layer. In the last case the target itself and
  // an unknown layer leave nothing to merge.
  test.each([
    [["11R"], "x", "Choose the layer to merge into."],
    [["11R"], "13R", "The layer to merge into is not in the drawing."],
    [["10R", "77R"], "10R", "Choose at least one other layer to merge."],
  ])("%j into %s is refused", async (ids, target, message) => {
    await expect(mergeLayers(bytes, ids, target)).rejects.toMatchObject({ code: "range", message });
  });
});

describe("flattening", () => {
  // N shows only while both A and B are hidden.
  const flattened = (content: string, configuration = "") =>
    layered(configuration, {
      3: testPage("/Contents 4 0 R /Resources << /Properties << /A 10 0 R /B 11 0 R /N 13 0 R >> >>"),
      4: testStream(content),
      13: "<< /Type /OCMD /OCGs [10 0 R 11 0 R] /P /AllOff >>",
    });

  test("what the kept layers show is ordinary content", async () => {
    // The inner S mark checks that each EMC is matched to its own opening: the first one closes S
    // and stays, the second closes A's layer mark and is cut.
    const content = "/OC /A BDC /S BMC 1 w EMC EMC /OC /B BDC (gone) Tj EMC /OC /N BDC (never) Tj EMC";
    // The drawing may open otherwise: what counts is what was chosen.
    const usage = "/OFF [10 0 R] /AS [<< /Event /View /Category [/View] /OCGs [10 0 R] >>]";
    const { bytes, removed } = await flattenLayers(flattened(content, usage), new Set(["11R"]));
    const text = await contentsOf(bytes);
    expect(removed).toBe(1);
    expect(text).toContain("/S BMC 1 w EMC");
    // The pattern also matches the start of OCProperties, OCG and OCMD, so none of the layer
    // structure may be left either.
    expect(text).not.toMatch(/\/OC|never|gone|\(A\)/);
  });

  test("content that shows only without its layers doesn't appear", async () => {
    const { bytes, removed } = await flattenLayers(flattened("/OC /N BDC (never) Tj EMC"), new Set());
    // The count is of hidden layers. None is hidden here, though the content of N is still cut.
    expect(removed).toBe(0);
    expect(await contentsOf(bytes)).not.toContain("never");
  });

  test("nothing changes when hidden content can't be cut", async () => {
    // The mark of hidden layer B is never closed. The call rejects, so the caller gets no
    // half-flattened file.
    await expect(flattenLayers(flattened("/OC /B BDC (x) Tj"), new Set(["11R"]))).rejects.toMatchObject({
      code: "unreadable",
    });
  });
});

describe("configurations", () => {
  // The 5 in the middle is no configuration: the empty one after it keeps index 2 but is named as
  // the second. It has base ON and no lists, so it shows all three layers, whatever D hides.
  const configs = "/Configs [<< /Name (Print) /Creator (me) /BaseState /OFF /ON [10 0 R] /Locked [11 0 R] >> 5 << >>]";
  const bytes = layered("/OFF [12 0 R] /Order [10 0 R]", {}, configs);

  test("are listed and applied", async () => {
    expect(await readLayerConfigs(bytes)).toEqual([
      { index: 0, name: "Print", creator: "me", baseState: "OFF", shown: ["10R"], locked: ["11R"] },
      { index: 2, name: "Configuration 2", baseState: "ON", shown: ["10R", "11R", "12R"], locked: [] },
    ]);
    const applied = await contentsOf((await applyLayerConfig(bytes, 0)).bytes);
    // The former OFF and Order are gone, because the applied configuration has neither.
    expect(applied).toMatch(/\/D << \/BaseState \/OFF \/ON \[ A \] \/Locked \[ B \] >>/);
    // Place 1 holds the 5, so it is refused although it lies within the list.
    await expect(applyLayerConfig(bytes, 1)).rejects.toMatchObject({ message: "There is no such layer configuration" });
  });

  test("the hidden layers are written as they are chosen", async () => {
    // C is hidden already and 99R is no layer, so there is nothing to write.
    const same = await applyLayerVisibility(bytes, new Set(["12R", "99R"]));
    expect(same).toEqual({ bytes, changed: false });
    const { bytes: hidden, changed } = await applyLayerVisibility(bytes, new Set(["10R"]));
    expect(changed).toBe(true);
    expect(await contentsOf(hidden)).toMatch(/\/OFF \[ A \] \/Order \[ A \] \/BaseState \/ON \/ON \[ B C \]/);
  });

  test("a configuration shows layers that ask to be hidden", async () => {
    const layer = "<< /Type /OCG /Name (A) /Usage << /View << /ViewState /OFF >> >> >>";
    // The configuration has only a name, so applying it clears the OFF list, and the layer's own
    // wish is what is left to change.
    const file = layered("/OFF [10 0 R]", { 10: layer }, "/Configs [<< /Name (All) >>]");
    const { context } = await loadPdf((await applyLayerConfig(file, 0)).bytes);
    expect(wishOf(context.lookup(layerRefOf("10R")!), "View")).toBe(true);
  });

  test("layers that show and hide by themselves stay as they are chosen", async () => {
    const automatic = "/AS [<< /Event /View /Category [/View] /OCGs [10 0 R 11 0 R] >>]";
    const layer = (name: string, usage: string) => `<< /Type /OCG /Name (${name}) /Usage ${usage} >>`;
    // A and B share one usage object. If it were changed in place, hiding A and then showing B
    // would leave both asking to be shown.
    const file = layered(automatic, {
      10: layer("A", "20 0 R"),
      11: layer("B", "20 0 R"),
      12: layer("C", "<< /View << /ViewState /OFF >> >>"),
      20: "<< /View << /ViewState /ON >> >>",
    });
    // The empty choice still needs a write, since C asks to be hidden at first.
    for (const chosen of [["10R"], ["11R", "12R"], []]) {
      const { bytes: copy } = await applyLayerVisibility(file, new Set(chosen));
      const document = await loadPdf(copy);
      const asking = ["10R", "11R", "12R"].filter(
        (id) => wishOf(document.context.lookup(layerRefOf(id)!), "View") === false,
      );
      // The states worked out from the file and the wishes of the layers themselves must both
      // match the choice.
      expect([[...new LayerStates(document).hidden].map(layerIdOf), asking]).toEqual([chosen, chosen]);
    }
  });
});
