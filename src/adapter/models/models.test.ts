/*
 * Pins down three unrelated sets of rules: which subject of a markup is shown, how the addresses
 * of the hub are read and written, and when the direction of a text markup can be told. The steps
 * of the last test build on each other, since the text cache keeps its state between them.
 */
import { parseRoute, routeFragment } from "@app/model/hub/routes";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { expect, test } from "vitest";
import { defaultSubjectFor, shownSubject } from "./subjects";
import { textMarkupDirection, watchTextDirection } from "./textUnderMarkups";

// "Rectangle" is shown while it isn't measured and hidden once it is, whereas "Door 12" stays even
// with both flags set.
test.each([
  ["Rectangle", true, false, ""],
  ["Rectangle", false, false, "Rectangle"],
  ["Sticky Note", false, true, ""],
  ["CARET", false, false, ""],
  ["Door 12", true, true, "Door 12"],
])("the subject %s, measured %s, without a tool %s, shows as '%s'", (subject, measured, hasNoTool, shown) => {
  expect(shownSubject(subject, measured, hasNoTool)).toBe(shown);
});

test("the two parts of a replacement have names of their own", () => {
  const subjects = (["caret", "strikeout"] as const).map((type) => defaultSubjectFor("replaceText", type));
  expect([...subjects, defaultSubjectFor("freeText", "freetext")]).toEqual(["Caret", "Strikeout", "Text"]);
});

test("every screen of the hub has an address, and what has none shows the drawing", () => {
  const fragments = ["home", "documents/a%2Fb", "projects/p1", "projects/p1/f", "account/a", "join/session/XY"];
  // There and back again: the escaped slash in `a%2Fb` must stay escaped, or the id would fall
  // into two parts.
  for (const path of fragments) expect(routeFragment(parseRoute(`#/${path}`))).toBe(`#/${path}`);
  // `%E0%A4%A` is a broken escape, on which decodeURIComponent throws; it must still lead to the
  // viewer.
  const views = ["", "#/nowhere", "#/%E0%A4%A", "#/account", "#/join/party/1", "#/join/session"].map(parseRoute);
  expect(views.map(({ view }) => view)).toEqual(["viewer", "viewer", "viewer", "accounts", "home", "home"]);
});

test("the direction of a text markup is told once the page's text is known, or runs one way only", async () => {
  const texts = new PageTextCache({ pageCount: 2, textRuns: async () => [] });
  const off = watchTextDirection(texts);
  const corners = [
    [0, 0],
    [9, 0],
    [9, 9],
    [0, 9],
  ].map(([x, y]) => ({ x, y }));
  const [a, b, c, d] = corners;
  const highlight = (...quad: typeof corners) =>
    createAnnotation("highlight", {
      page: 0,
      quads: [quad as unknown as readonly [typeof a, typeof b, typeof c, typeof d]],
    });
  expect(textMarkupDirection(null, highlight(a, b, c, d))).toBe("ltr");
  // This quad starts at x = 9 and goes to x = 0, so its corners alone tell the direction, before
  // any text is known.
  expect(textMarkupDirection(texts, highlight(b, a, d, c))).toBe("rtl");
  expect(textMarkupDirection(texts, highlight(a, b, c, d))).toBeNull();
  await texts.get(0);
  // Invalidating one page keeps the direction that was told for it. Invalidating all drops it,
  // since an index may then mean another page.
  texts.invalidate(0);
  expect(textMarkupDirection(texts, highlight(a, b, c, d))).toBe("ltr");
  texts.invalidate(); // pages were moved
  expect(textMarkupDirection(texts, highlight(a, b, c, d))).toBeNull();
  off();
});
