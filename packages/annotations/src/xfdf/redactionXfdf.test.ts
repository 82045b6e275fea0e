/*
 * Checks that redaction marks survive being written to XFDF and read back, and that marks written
 * differently by other programs are understood. The round trip builds an element from what the
 * writer gives and hands it to the reader, which takes quads ready-made instead of reading coords
 * itself.
 */
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { makeElement, parseXml } from "@quorvel/core/guardedXml";
import { describe, expect, test } from "vitest";
import { REDACT_KEYS } from "../model/dataKeys";
import type { MarkupData, RedactMarkup } from "../model/markupRecord";
import { createAnnotation } from "../model/operations/createAndUpdate";
import { readRedactionXfdf, redactionXfdf } from "./redactionXfdf";

const RECT: Rect = { x1: 10, y1: 20, x2: 110, y2: 40 };
const UPRIGHT = quadFromRect(RECT);
/**
 * Turned about its own centre, (60, 30), so that its sides are no longer parallel to the axes and
 * the rect alone can't describe it.
 */
const TURNED = UPRIGHT.map((point) => rotatePoint(point, 0.5, rectCentre(RECT))) as unknown as Quad;

describe("redaction marks", () => {
  const redact = (quads: readonly Quad[], data: MarkupData = {}) =>
    createAnnotation("redact", { page: 0, quads, data }, { idGenerator: () => "a", clock: () => 0 });

  const throughXfdf = (markup: RedactMarkup, data = markup.data) => {
    const { attributes, children } = redactionXfdf(markup);
    // Quads are passed on only if coords were written. An upright area has none, so it must come
    // back from `RECT`.
    const coords = attributes.some(([name]) => name === "coords");
    return readRedactionXfdf(makeElement("redact", attributes, children), coords ? markup.quads : [], RECT, data);
  };

  test.each<[kind: string, quads: readonly Quad[]]>([
    ["text", [UPRIGHT, TURNED]],
    ["area", [UPRIGHT]],
    ["area", [TURNED]],
  ])("come back from XFDF with their settings (%s)", (kind, quads) => {
    const data = {
      [REDACT_KEYS.kind]: kind,
      [REDACT_KEYS.overlayText]: "Exempt",
      [REDACT_KEYS.textColour]: "#0A80FF",
      [REDACT_KEYS.fontSize]: 9.5,
      [REDACT_KEYS.align]: "right",
      [REDACT_KEYS.repeat]: true,
    };
    expect(throughXfdf(redact(quads, data))).toEqual({ quads, data });
    const { [REDACT_KEYS.kind]: _, ...others } = data;
    // Without data the kind is guessed from the quads: the turned area has coords and would come
    // back as text. That is why the kind is left out of this comparison.
    expect(throughXfdf(redact(quads, data), {}).data).toMatchObject(others);
  });

  test("of other programs are read", () => {
    const element = parseXml(
      '<redact overlay-text-repeat="YES" justification="centered"><defaultappearance>0 0 1 rg/F1 0 Tf</defaultappearance></redact>',
    );
    // The colour is found although "rg" touches "/F1", as a slash starts a new token. The font
    // size of 0 is dropped, and without quads the mark is an area.
    expect(readRedactionXfdf(element, [], RECT, {})).toEqual({
      quads: [UPRIGHT],
      data: {
        [REDACT_KEYS.repeat]: true,
        [REDACT_KEYS.align]: "centre",
        [REDACT_KEYS.textColour]: "#0000FF",
        [REDACT_KEYS.kind]: "area",
      },
    });
  });
});
