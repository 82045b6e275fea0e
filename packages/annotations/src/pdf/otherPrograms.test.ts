// Reviews with people who use other programs. The files in `other-programs` were made by the libraries that they are called
// after: every kind of markup, answers to answers, decisions and a group. The last was saved here, and then changed there.
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { askedOfQpdf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import type { Annotation } from "../model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "../model/operations/createAndUpdate";
import { decisionsIn, readReviewStatus, withDecision, withDecisions } from "../model/reviewData";
import { readXfdfTree } from "../xfdf/documents";
import { readPdfAnnotations } from "./reading/readPdfAnnotations";
import { pdfWithMarkups } from "./writing/pdfWithMarkups";

const fileOf = (name: string) =>
  new Uint8Array(readFileSync(fileURLToPath(new URL(`./other-programs/${name}.pdf`, import.meta.url))));

/**
 * Decisions are returned apart from the XFDF tree and keyed by markup id, so they are put back
 * into each markup's data here. The tests then see a markup with all that was decided about it.
 */
async function markupsIn(bytes: Uint8Array): Promise<readonly Annotation[]> {
  const { tree, decisions } = await readPdfAnnotations(bytes);
  const { annotations } = await readXfdfTree(tree!, {}, async () => {});
  return annotations.map((markup) => ({
    ...markup,
    data: withDecisions(markup.data, decisions.get(markup.id) ?? []),
  }));
}

/**
 * Dictionary entries as qpdf writes them in JSON: keys keep their slash, and references are texts
 * such as "5 0 R".
 */
type Entries = { readonly [key: string]: string };

/** Every word and decision with its author, its date and what it answers, as another program reads them. */
function toldThere(bytes: Uint8Array): string[] {
  const { stdout } = askedOfQpdf(bytes, "--json=2", "--json-key=qpdf");
  // The second item of the list holds the objects by name. Streams have no `value` and so tell
  // nothing below.
  const objects: { readonly [name: string]: { readonly value?: Entries } } = JSON.parse(stdout).qpdf[1];
  // Text strings carry the prefix "u:" in this JSON, names don't. A missing entry gives an empty
  // text, so each line has the same number of columns.
  const text = (entries: Entries | undefined, key: string) => (entries?.[`/${key}`] ?? "").replace(/^u:/, "");
  return Object.values(objects).flatMap(({ value }) => {
    if (!value?.["/NM"] || value["/Subtype"] === "/Popup") return [];
    // An IRT of "5 0 R" leads to the object "obj:5 0 R", whose NM is the id of the markup that is
    // answered. Ids are compared instead of object numbers, which may differ after saving.
    const answered = text(objects[`obj:${value["/IRT"]}`]?.value, "NM");
    const said = ["T", "Contents", "M", "State", "StateModel"].map((key) => text(value, key));
    // The columns are id, answered id, whether it is grouped, author, contents, date, state and
    // state model. The expectations below match parts of such lines.
    return [[text(value, "NM"), answered, text(value, "RT") === "/Group", ...said].join(" | ")];
  });
}

test.each(["mupdf", "pypdf", "annotpdf"])(
  "all that people said in a file by %s is there after a change here",
  async (name) => {
    const bytes = fileOf(name);
    const markups = await markupsIn(bytes);
    // Without this, a file from which little or nothing was read could pass the comparisons below.
    expect(markups.length).toBeGreaterThan(5);
    // Holds the objects themselves, so a markup counts as untouched only while it is the same
    // object that was read. The updated first one isn't in the set.
    const read = new Set(markups);
    const changed = markups.map((markup, index) =>
      index > 0 ? markup : updateAnnotation(markup, { contents: "Seen" }),
    );
    const saved = await pdfWithMarkups(bytes, changed, { fonts: null, untouched: (markup) => read.has(markup) });
    const [before, after] = [bytes, saved].map((file) => toldThere(file).sort());
    const isSame = (line: string) => after.includes(line);
    // Exactly one old line may be missing, that of the changed markup. The next two checks make
    // sure that one new line stands in its place and nothing else was added.
    expect(before.filter((line) => !isSame(line)).map((line) => line.split(" | ")[0])).toEqual([markups[0].id]);
    expect(after).toHaveLength(before.length);
    expect(after.filter((line) => !before.includes(line))).toEqual([expect.stringContaining("| Otto | Seen |")]);
  },
);

test.each(["mupdf", "pypdf", "annotpdf"])(
  "a decision leaves a markup in a file by %s as old as it was",
  async (name) => {
    const bytes = fileOf(name);
    const [first, ...others] = await markupsIn(bytes);
    // The first of January 2030, which appears in a PDF date as D:20300101.
    const time = Date.UTC(2030, 0);
    const decided = withDecision(first.data, { status: "cancelled", author: "Zoe", date: time });
    const saved = async (patch: MarkupPatch) => {
      const markups = [updateAnnotation(first, { ...patch, data: decided, modifiedAt: time }), ...others];
      const file = await pdfWithMarkups(bytes, markups, {
        fonts: null,
        // The first markup is passed as touched in both cases, so it is the writer that must find
        // out whether more than the decision has changed.
        untouched: (markup) => others.includes(markup),
        status: ({ data }) => readReviewStatus(data["review.status"]),
      });
      const before = toldThere(bytes);
      return toldThere(file).filter((line) => !before.includes(line));
    };
    const decision = expect.stringContaining("| Zoe | Cancelled set |");
    // Only the decision is new. The markup's own line is as before, date included, although
    // `modifiedAt` was set to 2030.
    expect(await saved({})).toEqual([decision]);
    // The lines aren't sorted here, so this also expects the changed markup to stand before its
    // decision among the file's objects.
    expect(await saved({ opacity: 0.5 })).toEqual([expect.stringContaining("D:20300101"), decision]);
  },
);

test("what was said and decided elsewhere in a file from here comes back", async () => {
  const markups = await markupsIn(fileOf("changed-by-mupdf"));
  // Each row holds the id, the answered id, the author, the contents, the comment and the
  // decisions. A missing comment shows as an empty text.
  const said = markups.map(({ id, author, contents, inReplyTo, data }) => [
    ...[id, inReplyTo, author, contents, data["quorvel.comment"] ?? ""],
    decisionsIn(data).map((decision) => `${decision.author}: ${decision.status}`),
  ]);
  // The answers form a chain, r2 to reply to question, so each must keep its direct parent and not
  // the start of the thread.
  expect(said).toEqual([
    ["opening", null, "Ann", "Opening too small", "", ["Ann: accepted", "Otto: rejected"]],
    ["room", null, "Ann", "7.47 sq m", "Check the finish\nTiles, says Otto", []],
    ["question", null, "Ann", "Who signs this?", "", []],
    ["reply", "question", "Otto", "The architect", "", []],
    ["r2", "reply", "Otto", "And the engineer", "", []],
  ]);
  expect(markups[0].rect).toMatchObject({ x1: 20.5, y2: 339.5 }); // moved there, too
});
