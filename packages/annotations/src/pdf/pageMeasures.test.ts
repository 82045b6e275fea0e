/*
 * Checks how page scales, viewports and ties to the earth are read from stored data and PDF pages,
 * and how viewports are written back. Most tests build a small document in memory and set the
 * viewport list of a page by hand; some save and load it first, so that the readers meet parsed
 * objects. Stored lists, measured scales and the publishing of results are tested without a
 * document.
 */
import { textOf } from "@quorvel/core/guardedXml";
import { type RectilinearMeasure, toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { makeScale } from "@quorvel/measure/scales/scale";
import { loadPdfAsIs, PDFDocument, PDFName, PDFString, savePdfAsIs, textString } from "@quorvel/pdf/library/pdfLibrary";
import { describe, expect, test, vi } from "vitest";
import { publishGeoMeasures, subscribeGeoMeasures } from "./page-measures/currentGeoMeasures";
import { readGeoMeasures } from "./page-measures/geoMeasures";
import { pageScaleFromMeasure, readPageScales } from "./page-measures/pageScales";
import { readMeasureElements, viewportDictionaries } from "./page-measures/rectilinear";
import { writeViewports } from "./writing/drawingEntries";

const precision = { display: "decimal", places: 2 } as const;
const VP = PDFName.of("VP");

describe("stored page scales", () => {
  // Usable but for its blank label, so each fault below is the sole reason for a refusal.
  const entry = {
    page: 1,
    pageValue: 1,
    pageUnit: "in",
    worldValue: 20,
    worldUnit: "ft",
    label: " ",
    source: "preset",
  };

  test("are read one by one, with a label in any case", () => {
    // With two pages, 0 and 3 lie just outside the range; "ft-in" and "m" are units elsewhere, but
    // not on these sides of a stored scale.
    const faults = [{ page: 0 }, { page: 3 }, { worldUnit: "ft-in" }, { pageUnit: "m" }, { pageValue: -1 }];
    const list = [entry, null, ...faults.map((fault) => ({ ...entry, ...fault }))];
    const { page, ...scale } = { ...entry, label: "1 in = 20 ft" };
    expect(readPageScales(list, 2)).toEqual([{ page, scale }]);
    expect(readPageScales({ 0: entry }, 2)).toEqual([]);
    // A long list must come back whole, which guards against a limit on the number of entries.
    const ofSet = Array.from({ length: 6000 }, (_, index) => ({ ...entry, page: index + 1 }));
    expect(readPageScales(ofSet, 6000)).toHaveLength(6000);
    const [long] = readPageScales([{ ...entry, label: "x".repeat(100), source: "typed" }], 2);
    expect(long.scale).toMatchObject({ label: "x".repeat(80), source: "custom" });
  });

  // The third row needs both sides in one unit: 1 m becomes 1000 mm and 200 m becomes 200000 mm,
  // which gives 1:200.
  test.each([
    [makeScale(1, "mm", 100.02, "mm"), "1:100", "mm"],
    [makeScale(1, "mm", 100.2, "mm"), "1:100.2", "mm"],
    [makeScale(1, "m", 200, "m"), "1:200", "m"],
    [makeScale(0.25, "in", 1, "ft-in"), `1/4" = 1'-0"`, "ft"],
    [makeScale(1, "m", 2, "pt"), "1 m = 2 pt", "m"],
  ])("come from measured ones: %o", (scale, label, worldUnit) => {
    expect(pageScaleFromMeasure(scale)).toMatchObject({ label, worldUnit, source: "custom" });
  });
});

describe("measures in a PDF", () => {
  async function reopened(document: PDFDocument): Promise<PDFDocument> {
    return loadPdfAsIs(await savePdfAsIs(document));
  }

  test("give page scales and viewports back", async () => {
    const document = await PDFDocument.create();
    const first = document.addPage([400, 400]);
    // Neither a box of three numbers nor a bare number is a viewport, so the second page must add
    // nothing to the result.
    document.addPage([400, 400]).node.set(VP, document.context.obj([{ BBox: [0, 0, 9] }, 5]));
    // Parentheses and backslashes have a meaning inside a PDF string, so this symbol must take the
    // escaping path of the writer and still survive the reload.
    const style = { decimalSymbol: ",", thousandsSymbol: "(\\" };
    const measure = (ratio: number): RectilinearMeasure =>
      toPdfMeasure({ scale: makeScale(1, "mm", ratio, "mm"), precision, style });
    // The first box covers the whole page and comes back as the page scale; the second covers a
    // part and stays a viewport, even without a scale text.
    const viewports = [
      { bbox: [0, 0, 400, 400], name: "Page", measure: measure(100) },
      { bbox: [0, 0, 100, 100], name: "Détail (a)", measure: { ...measure(20), scaleText: "" } },
    ];
    first.node.set(VP, viewportDictionaries(document.context, viewports));

    const elements = readMeasureElements(await reopened(document));
    expect(elements.map(({ name }) => name)).toEqual(["quorvel-page-scales", "quorvel-viewports"]);
    const [scales, saved] = elements.map((element) => JSON.parse(textOf(element)));
    expect(readPageScales(scales, 2)).toMatchObject([{ page: 1, scale: { label: "1:100" } }]);
    // Viewports count pages from 0, whereas the page scales above count from 1.
    expect(saved).toMatchObject([{ id: "pdf-vp-0-1", page: 0, name: "Détail (a)", box: [0, 0, 100, 100] }]);
    expect(readMeasureElements(await PDFDocument.create())).toEqual([]);
  });

  test("of a profile, whose heights have a scale of their own, stay in the file and give none", async () => {
    const document = await PDFDocument.create();
    const { node } = document.addPage([400, 400]);
    const metres = (factor: number) => [{ U: textString("m"), C: factor }];
    // Only the factor for heights varies: 0.02 against 0.2 across is a ratio of 0.1, far beyond
    // the allowed difference of 0.01, while 0.2 matches.
    const part = (up: number) => ({
      BBox: [0, 0, 90, 90],
      Measure: { Subtype: "RL", X: metres(0.2), Y: metres(up), D: metres(1), A: metres(1) },
    });
    // Registered so that the list holds a reference, by which the last check can tell the same
    // object from a rewritten one.
    const profile = document.context.register(document.context.obj(part(0.02)));
    node.set(VP, document.context.obj([profile]));
    expect(readMeasureElements(document)).toEqual([]);
    node.set(VP, document.context.obj([profile, part(0.2)]));
    expect(readMeasureElements(document)).toHaveLength(1);
    // Writing no viewports removes the part that could be read, but must spare the profile, which
    // the reader never reported and a user could not have deleted.
    writeViewports(node, []);
    expect(String(node.get(VP))).toBe(`[ ${profile} ]`);
  });

  test("stay as their program wrote them until they are changed", async () => {
    const document = await PDFDocument.create();
    const { node } = document.addPage([400, 400]);
    const metres = (factor: number) => [{ U: textString("m"), C: factor }];
    // A point is 25.4/72 mm, and 1 mm at 1:50 stands for 0.05 m, so X is about 0.01764 m for each
    // point.
    const measure = { R: textString("1:50"), X: metres(0.05 * (25.4 / 72)), D: metres(1), A: metres(1) };
    const part = document.context.obj({ BBox: [0, 0, 90, 90], Name: textString("Detail"), Measure: measure });
    const detail = document.context.register(part);
    node.set(VP, document.context.obj([detail]));
    // Writes a single viewport over what the page holds and returns the list as text, in which an
    // untouched part shows up as its old reference.
    const written = (ratio: number, bbox = [0, 0, 90, 90], name = "Detail") => {
      const scale = makeScale(1, "mm", ratio, "mm");
      writeViewports(node, [{ bbox, name, measure: toPdfMeasure({ scale, precision }) }]);
      return String(node.get(VP));
    };
    expect(written(50)).toBe(`[ ${detail} ]`);
    expect(written(50, [-2, -2, 92, 92], "Page")).toBe(`[ ${detail} ]`); // all but the margins
    // A box grown to the whole page is a real change, unlike the two points on each side above.
    expect(written(50, [0, 0, 400, 400], "Page")).not.toContain(String(detail));
    // The write before replaced the reference, so it is put back to let the ratio be the only
    // difference.
    node.set(VP, document.context.obj([detail]));
    expect(written(20)).not.toContain(String(detail));
  });

  test("tie pages to the earth, unless their points are unusable", async () => {
    const document = await PDFDocument.create();
    // Four corners as pairs of latitude and longitude, from 51 to 52 north and 0 to 1 east.
    const gpts = [51, 0, 51, 1, 52, 1, 52, 0];
    const viewport = (points: readonly (number | string)[], wkt = "") => ({
      BBox: [0, 0, 100, 100],
      Name: textString("n".repeat(200)),
      Measure: {
        Type: "Measure",
        Subtype: "GEO",
        GPTS: [...points],
        GCS: { Type: "GEOGCS", EPSG: 4326, WKT: PDFString.of(wkt) },
      },
    });
    const usable = viewport(gpts, "w".repeat(20_000));
    // One fault each: too many numbers, a name among the numbers, and a box with three sides.
    const faulty = [viewport(Array(130).fill(1)), viewport([...gpts, "name"]), { ...usable, BBox: [0, 0, 1] }];
    document.addPage();
    document.addPage().node.set(VP, document.context.obj([...faulty, usable]));
    // More viewports than are read from one page: 256 of the 300 are expected.
    document.addPage().node.set(VP, document.context.obj(Array(300).fill(viewport(gpts))));

    const measures = readGeoMeasures(await reopened(document));
    expect([...measures].map(([page, list]) => [page, list.length])).toEqual([
      [1, 1],
      [2, 256],
    ]);
    // Overlong texts fare differently: the name is cut to 120 characters, while the 20000 of the
    // WKT give null and leave the rest of the measure usable.
    expect(measures.get(1)?.[0]).toEqual({
      bbox: [0, 0, 100, 100],
      gpts,
      lpts: null,
      bounds: null,
      gcs: { type: "GEOGCS", epsg: 4326, wkt: null },
      dcs: null,
      pcsm: null,
      name: "n".repeat(120),
    });
  });

  test("reach everyone who asks, at once and after each read", () => {
    const read = new Map([[0, []]]);
    // Published before anyone subscribes, so the first call recorded below can only come from
    // subscribing itself.
    publishGeoMeasures(read);
    const callback = vi.fn();
    const stop = subscribeGeoMeasures(callback);
    publishGeoMeasures(new Map());
    stop();
    // Comes after the subscription ended and must not add a third call.
    publishGeoMeasures(read);
    expect(callback.mock.calls).toEqual([[read], [new Map()]]);
  });
});
