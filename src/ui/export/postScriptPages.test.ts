/*
 * Checks how openVectorSource and writeVectorPage treat a page whose one rectangle belongs to a
 * layer, by looking for the edge of that rectangle in the written program.
 */
import { writeVectorPage } from "@quorvel/convert/postscript/vector-page/vectorPage";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { expect, test, vi } from "vitest";
import { openVectorSource } from "./postScriptPages";

// Every font or CMap request gets a 404, so the test does not depend on a network.
vi.stubGlobal("fetch", async () => new Response(null, { status: 404 }));

test("layers that aren't known are never taken for hidden ones", async () => {
  const bytes = testPdf(
    {
      3: testPage("/Contents 5 0 R /Resources << /Properties << /Walls 10 0 R >> >>"),
      5: testStream("/OC /Walls BDC 0 0 9 9 re f EMC"),
      10: "<< /Type /OCG /Name (Walls) >>",
    },
    "/OCProperties << /OCGs [10 0 R] /D << >> >>",
  );
  const written = async (hidden: ReadonlySet<string> | null) => {
    const source = await openVectorSource(bytes, hidden);
    return source && writeVectorPage(source.document, 0, source.faces);
  };
  expect(await written(new Set())).toMatchObject({ ok: true, program: expect.stringContaining("9 0 rlineto") });
  // "10R" names object 10, the layer itself.
  expect(await written(new Set(["10R"]))).toMatchObject({
    ok: true,
    program: expect.not.stringContaining("9 0 rlineto"),
  });
  // Null means unknown, unlike the empty set: the layer marks stay in, and the page is refused
  // with a reason instead of losing content.
  expect(await written(null)).toEqual({ ok: false, reason: "layer (optional content) marked content" });
});
