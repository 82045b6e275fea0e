/*
 * Checks how joining treats custom columns that two files define separately. Each file is written
 * with one markup and its column definitions, both go through `joinFiles`, and the result is read
 * back as annotations and elements. The values in the markups and the list of columns must still
 * agree on their ids afterwards.
 */
import type { CustomColumn } from "@app/model/custom-columns/columnTypes";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeJsonElement, textOf } from "@quorvel/core/guardedXml";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { joinFiles } from "./joinFiles";

test("what markups say in columns of their own is there in the joined file", async () => {
  const fileOf = async (columns: readonly CustomColumn[], values: { readonly [id: string]: string }) => {
    const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
    const markup = createAnnotation("square", { page: 0, box, rotation: 0, data: { [columnValuesKey]: values } });
    const other = [makeJsonElement("quorvel-columns", { columns, constants: [], filters: [] })];
    const bytes = await pdfWithMarkups(testDrawing(["a"]), [markup], {
      fonts: null,
      heldIds: new Set<string>(),
      other,
    });
    return { name: "plan.pdf", size: bytes.length, load: async () => bytes };
  };
  const room = { id: "c1", name: "Room", type: "text" } as const;
  const floor = { id: "c3", name: "Floor", type: "text" } as const;
  // The second file has the same "Room" column under another id, and a column that the first
  // lacks.
  const { bytes } = await joinFiles([
    await fileOf([room], { c1: "Hall" }),
    await fileOf([{ ...room, id: "c2" }, floor], { c2: "Attic", c3: "3" }),
  ]);
  const { annotations, other } = readXfdf((await readPdfAnnotations(bytes)).xfdf!);
  // "Attic" was stored under `c2` and has moved to `c1`, the id of the first file's column. `c3`
  // has no counterpart there and keeps its id.
  expect(annotations.map(({ data }) => data[columnValuesKey])).toEqual([{ c1: "Hall" }, { c1: "Attic", c3: "3" }]);
  const columns = other.find(({ name }) => name === "quorvel-columns");
  // "Room" is listed once, with the first file's id, so no markup may still refer to `c2`.
  expect(JSON.parse(textOf(columns!)).columns).toEqual([room, floor]);
});
