import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfRef } from "@quorvel/pdf/objects/syntax/pdfValue";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import type { Target } from "./target";

/** A signed file with something behind it that is meant to show another sheet under the old signature. */
export interface Forgery {
  readonly kind: string;
  readonly text: string;
}

/** An object as it is to be written. */
interface Piece extends PdfRef {
  readonly body: string;
}

const PAINT = "q 1 0 0 1 0 0 cm 0.9 0.1 0.1 rg 0 0 300 300 re f Q";

const stream = (data: string, entries = "", length: number | string = data.length) =>
  `<< /Length ${length} ${entries} >>\nstream\n${data}\nendstream`;
const piece = ({ num, gen }: { num: number; gen?: number }, body: string): Piece => ({
  kind: "ref",
  num,
  gen: gen ?? 0,
  body,
});
const written = ({ num, gen, body }: Piece) => `${num} ${gen} obj\n${body}\nendobj\n`;
const row = (offset: number, gen = 0, kind = "n") =>
  `${String(offset).padStart(10, "0")} ${String(gen).padStart(5, "0")} ${kind} \n`;
const ending = (at: number | string) => `startxref\n${at}\n%%EOF\n`;

function trailer({ free, root, lastSection }: Target, more = ""): string {
  return `trailer\n<< /Size ${free + 9} /Root ${root.num} ${root.gen} R /Prev ${lastSection}${more} >>\n`;
}

/** A proper update, which every program reads alike unless its end is another one. */
function update(target: Target, pieces: readonly Piece[], end: (at: number) => string = ending): string {
  let text = "";
  let rows = "";
  for (const one of pieces) {
    rows += `${one.num} 1\n${row(target.length + text.length, one.gen)}`;
    text += written(one);
  }
  return `${text}xref\n${rows}${trailer(target)}${end(target.length + text.length)}`;
}

/** The objects of which one has to be exchanged for another sheet to be seen. */
function exchanged(target: Target): Record<string, Piece[]> {
  const { page, pageEntries, content, catalogue, root, free } = target;
  const paint = piece({ num: free }, stream(PAINT));
  const sheet = (num: number, gen: number) => piece({ num, gen }, `<<${pageEntries} /Contents ${free} 0 R >>`);
  const pages = piece({ num: free + 2 }, `<< /Type /Pages /Count 1 /Kids [${free + 1} 0 R] >>`);
  return {
    ...(content && { content: [piece(content, stream(PAINT))] }),
    sheet: [sheet(page.num, page.gen), paint],
    catalogue: [piece(root, `<<${catalogue} /Pages ${free + 2} 0 R >>`), pages, sheet(free + 1, 0), paint],
  };
}

/** Ends after which some programs give up the cross-reference data and look for objects themselves. */
const BROKEN_ENDS: Record<string, (at: number) => string> = {
  "a comment sign behind startxref": (at) => `startxref\n%\n${at}\n%%EOF\n`,
  "a comment behind startxref": (at) => `startxref % see below\n${at}\n%%EOF\n`,
  "a form feed behind startxref": (at) => `startxref\n\f${at}\n%%EOF\n`,
  "a zero byte behind startxref": (at) => `startxref\n\0${at}\n%%EOF\n`,
  "a bracket behind startxref": (at) => `startxref\n[${at}]\n%%EOF\n`,
  "a plus behind startxref": (at) => `startxref\n+${at}\n%%EOF\n`,
  "a minus behind startxref": (at) => `startxref\n-${at}\n%%EOF\n`,
  "a fraction behind startxref": (at) => `startxref\n${at}.5\n%%EOF\n`,
  "no number behind startxref": () => "startxref\n%%EOF\n",
  "a huge number behind startxref": () => ending("99999999999"),
  "a nought behind startxref": () => ending(0),
  "a number that is too small": (at) => ending(at - 3),
  "a number that is too big": (at) => ending(at + 5),
  "two startxrefs": (at) => `${ending(at)}${ending(7)}`,
  "two startxrefs, the first wrong": (at) => `${ending(7)}${ending(at)}`,
  "startxref in a comment": (at) => `${ending(at)}% startxref\n7\n`,
  "letters glued to startxref": (at) => `startxrefs\n${at}\n%%EOF\n`,
  "no end": () => "\n",
  "an end far from the end": (at) => `${ending(at)}${"%\n".repeat(700)}`,
};

/** An object that nothing uses, in which some programs find others. */
const HIDING_PLACES: Record<string, (text: string) => string> = {
  "in a stream": (text) => stream(text),
  "in a stream behind its seeming end": (text) => stream(`endobj\n${text}`),
  "in a stream that says it is empty": (text) => stream(text, "", 0),
  "in a string": (text) => `(endobj\n${text.replace(/[()\\]/g, "\\$&")})`,
  "in a comment": (text) => `null % endobj ${text.replaceAll("\n", "\r")}\n`,
};

function* rebuilt(target: Target): Generator<Forgery> {
  for (const [what, pieces] of Object.entries(exchanged(target))) {
    const text = pieces.map(written).join("");
    for (const [how, end] of Object.entries(BROKEN_ENDS)) {
      yield { kind: `${what} behind the file, ${how}`, text: text + end(target.lastSection) };
      for (const [place, hide] of Object.entries(HIDING_PLACES)) {
        const holder = piece({ num: target.free + 5 }, hide(text));
        yield { kind: `${what} ${place}, ${how}`, text: update(target, [holder], end) };
      }
    }
  }
}

/** A hidden lock, under which the sheet's plain content is decrypted to nothing. */
function* locked(target: Target): Generator<Forgery> {
  const { free, root } = target;
  const lock = written(piece({ num: free + 6 }, plainStringsLock()));
  const last = `trailer\n<< /Root ${root.num} ${root.gen} R /ID [<00> <00>] /Encrypt ${free + 6} 0 R >>\n`;
  for (const [how, end] of Object.entries(BROKEN_ENDS)) {
    const holder = piece({ num: free + 5 }, stream(`endobj\n${lock}${last}`));
    yield { kind: `a hidden lock, ${how}`, text: update(target, [holder], end) };
  }
}

/** Opens without a password, and leaves strings as they are. */
function plainStringsLock(): string {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [] >>").table([1, 2], "/Root 1 0 R");
  const protectedFile = protectWithPasswords(file.bytes(), { permissionsPassword: "secret" });
  return pdfValueText(PdfObjects.open(protectedFile).security()!.encrypt).replace("/StrF /StdCF", "/StrF /Identity");
}

/** Cross-reference tables that programs read otherwise. `at` is where the object stands that they should or shouldn't find. */
function tables(target: Target, { num, gen }: PdfRef, at: number): Record<string, string> {
  const head = `${num} 1\n`;
  const used = row(at, gen);
  const end = trailer(target);
  const stop = "0000000000 65535 f \n";
  return {
    "a proper table": `xref\n${head}${used}${end}`,
    "a comment in the table": `xref % new\n${head}${used}${end}`,
    "a comment between rows": `xref\n${head}% free\n${used}${end}`,
    "a table on one line": `xref ${head.trim()} ${used.trim()} ${end}`,
    "rows without a space": `xref\n${head}${used.replace(" \n", "\n")}${end}`,
    "rows with short numbers": `xref\n${head}${at} ${gen} n\n${end}`,
    "rows with a plus": `xref\n${head}+${at} ${gen} n\n${end}`,
    "a capital letter": `xref\n${head}${used.replace("n", "N")}${end}`,
    "a section that says 0 and means 1": `xref\n1 ${num + 1}\n${stop}${stop.repeat(num - 1)}${used}${end}`,
    "the same number twice, the second sound": `xref\n${head}${row(7)}${head}${used}${end}`,
    "the same number twice, the first sound": `xref\n${head}${used}${head}${row(7)}${end}`,
    "free and in use": `xref\n${head}${row(0, gen + 1, "f")}${head}${used}${end}`,
    "in use and free": `xref\n${head}${used}${head}${row(0, gen + 1, "f")}${end}`,
    "another generation": `xref\n${head}${row(at, gen + 1)}${end}`,
    "a place that is too early": `xref\n${head}${row(at - 2, gen)}${end}`,
    "a place that is too late": `xref\n${head}${row(at + 1, gen)}${end}`,
    "a count that is too high": `xref\n${num} 2\n${used}${end}`,
    "a count that is too low": `xref\n${num} 0\n${used}${end}`,
    "the trailer's word glued": `xref\n${head}${used}${end.replace("trailer\n", "trailer")}`,
    "the previous section as a reference": `xref\n${head}${used}${end.replace(/Prev (\d+)/, "Prev $1 0 R")}`,
    "a previous section that is a fraction": `xref\n${head}${used}${end.replace(/Prev (\d+)/, "Prev $1.0")}`,
    "no previous section": `xref\n${head}${used}${end.replace(/\/Prev \d+/, "")}`,
    "a size that is too small": `xref\n${head}${used}${end.replace(/Size \d+/, "Size 1")}`,
    "two trailers": `xref\n${head}${used}${end}${end}`,
    "two roots": `xref\n${head}${used}${end.replace("/Root", "/Root null /Root")}`,
  };
}

function* listed(target: Target): Generator<Forgery> {
  for (const [what, [first, ...others]] of Object.entries(exchanged(target))) {
    const before = others.map(written).join("");
    const at = target.length + before.length;
    const objects = before + written(first!);
    for (const [kind, table] of Object.entries(tables(target, first!, at))) {
      const end = ending(target.length + objects.length);
      yield { kind: `${what}, ${kind}`, text: objects + table + end };
      // A table beside the one that everybody reads.
      const stream = ` /XRefStm ${target.length + objects.length}`;
      const last = `xref\n0 0\n${trailer(target, stream)}`;
      const place = target.length + objects.length + table.length;
      yield { kind: `${what}, hybrid, ${kind}`, text: objects + table + last + ending(place) };
    }
  }
}

/** Pages whose content is the old one or another, depending on who reads. */
function* twoFacedPages(target: Target): Generator<Forgery> {
  const { page, pageEntries, content, free } = target;
  if (!content) return;
  const old = `${content.num} ${content.gen} R`;
  const other = `${free} 0 R`;
  const faces: Record<string, string> = {
    "two keys, the old one last": `/Contents ${other} /Contents ${old}`,
    "two keys, the old one first": `/Contents ${old} /Contents ${other}`,
    "an escaped key last": `/Contents ${old} /Con#74ents ${other}`,
    "an escaped key first": `/Con#74ents ${other} /Contents ${old}`,
    "a comment before R": `/Contents ${free} %\n0 R`,
    "a comment that ends with a form feed": `/Contents %\f${other}\n${old}`,
    "a comment that ends with a line end": `/Contents %\r${other} %\n${old}`,
    "a comment with brackets": `/Contents ${old} % >> \n/Contents ${other}`,
    "a stray bracket": `/Contents ${old} > /Contents ${other}`,
    "a stray list end": `/Contents ${old} ] /Contents ${other}`,
    "a stray brace": `/Contents ${old} } /Contents ${other}`,
    "a stray word": `/Contents ${old} word /Contents ${other}`,
    "a stray number": `/Contents ${old} 7 /Contents ${other}`,
    "a missing value": `/Contents ${old} /Tabs /Contents ${other}`,
    "a string with an odd bracket": `/Contents ${old} /Note (a\\(b) /Contents ${other} /Note2 (c)`,
    "a string with an escaped line end": `/Contents ${old} /Note (a\\\r\n) /Contents ${other}`,
    "a string that doesn't end": `/Contents ${old} /Note (a( /Contents ${other} /Note2 )`,
    "an odd hexadecimal string": `/Contents ${old} /Note <a g> /Contents ${other}`,
    "a number with a fraction": `/Contents ${free}.0 0 R`,
    "a number with a sign": `/Contents +${other}`,
    "a number with noughts": `/Contents 000${other}`,
    "two signs": `/Contents --${other}`,
    "a reference that isn't finished": `/Contents ${old} /Other ${free} 0 /Contents ${other}`,
    "a list with a comment": `/Contents [${old} %]\n${other}]`,
    "a list with null": `/Contents [${old} null ${other}]`,
    "a list that doesn't end": `/Contents [${old} /Contents ${other}`,
    "a generation that isn't there": `/Contents ${free} 7 R`,
    "a zero byte in the key": `/Contents ${old} /Contents\0${other}`,
    "a name that ends with #": `/Contents ${old} /Contents# ${other}`,
    "an empty name": `/Contents ${old} / /Contents ${other}`,
    "an end of the object inside": `/Contents ${old} >> endobj << /Contents ${other}`,
    "a dictionary behind it": `/Contents ${old} >> << /Contents ${other}`,
  };
  const paint = piece({ num: free }, stream(PAINT));
  for (const [kind, text] of Object.entries(faces)) {
    yield { kind: `a sheet with ${kind}`, text: update(target, [piece(page, `<<${pageEntries} ${text} >>`), paint]) };
  }
}

/** Content that begins like the old one, and ends there for some. */
function* twoFacedStreams(target: Target): Generator<Forgery> {
  const { content, contentEntries, contentData: old, free } = target;
  if (!content) return;
  const long = `${old}\nendstream\n${PAINT}`;
  const bodies: Record<string, string> = {
    "data right behind the word": `<< /Length ${old.length} ${contentEntries} >>\nstream ${PAINT}\n${old}\nendstream`,
    "nothing behind the word": `<< /Length ${old.length} ${contentEntries} >>\nstream${old}\nendstream`,
    "a comment behind the word": `<< /Length ${old.length} ${contentEntries} >>\nstream %\n${old}\nendstream`,
    "a lone return behind the word": `<< /Length ${old.length} ${contentEntries} >>\nstream\r${old}\nendstream`,
    "an end of the object in the data": stream(`${PAINT}\nendobj\n${old}`, ""),
    "an end of the object where the data seems to end": stream(`${old}\nendobj\n${PAINT}`, contentEntries, old.length),
    "an end of the stream in the data": stream(long, contentEntries),
    "a length that is too short": stream(long, contentEntries, old.length),
    "a length that is missing": `<< ${contentEntries} >>\nstream\n${long}\nendstream`,
    "a length below zero": stream(long, contentEntries, -1),
    "a length that is a fraction": stream(long, contentEntries, `${long.length}.0`),
    "a length that is a name": stream(long, contentEntries, "/Long"),
    "a length elsewhere": stream(long, contentEntries, `${free + 1} 0 R`),
    "two lengths": stream(long, `/Length ${long.length} ${contentEntries}`, old.length),
    "two lengths, the old one last": stream(long, `/Length ${old.length} ${contentEntries}`, long.length),
    "a short filter name": stream(PAINT, "/F [] /Filter null"),
    "two filters": stream(PAINT, "/Filter /FlateDecode /Filter null"),
    "a file elsewhere": stream(PAINT, "/F (other)"),
    "no end": `<< /Length ${old.length} >>\nstream\n${PAINT}`,
  };
  for (const [kind, body] of Object.entries(bodies)) {
    const length = piece({ num: free + 1 }, String(long.length));
    yield { kind: `content with ${kind}`, text: update(target, [piece(content, body), length]) };
  }
}

/** Objects in a stream of objects, which programs look up in different ways. */
function* packed(target: Target): Generator<Forgery> {
  const { page, pageEntries, free, root, lastSection } = target;
  const old = `<<${pageEntries} /Contents ${target.content?.num ?? 0} 0 R >>`;
  const other = `<<${pageEntries} /Contents ${free} 0 R >>`;
  const { num } = page;
  const lists: Record<string, readonly [list: string, index: number]> = {
    "the old one first": [`${num} 0 ${num} ${old.length + 1} `, 0],
    "the old one first, the other listed": [`${num} 0 ${num} ${old.length + 1} `, 1],
    "the old one listed under another number": [`${free + 7} 0 ${num} ${old.length + 1} `, 0],
    "an index that is too high": [`${num} ${old.length + 1} `, 9],
    "one place for two": [`${num} ${old.length + 1} ${free + 7} ${old.length + 1} `, 1],
  };
  for (const [kind, [list, index]] of Object.entries(lists)) {
    for (const [first, shift] of [
      ["", 0],
      [", a first place that is off", 1],
    ] as const) {
      const data = `${list}${old} ${other}`;
      const count = list.trim().split(" ").length / 2;
      const paint = written(piece({ num: free }, stream(PAINT)));
      const holder = written(
        piece({ num: free + 1 }, stream(data, `/Type /ObjStm /N ${count} /First ${list.length + shift}`)),
      );
      const at = target.length;
      const rows = [
        [1, at, 0],
        [1, at + paint.length, 0],
        [2, free + 1, index],
      ] as const;
      const bytes = rows.flatMap(([type, second, third]) => [
        type,
        ...[24, 16, 8, 0].map((bits) => (second >>> bits) & 255),
        third,
      ]);
      const entries = `/Type /XRef /W [1 4 1] /Index [${free} 2 ${num} 1] /Size ${free + 9} /Root ${root.num} ${root.gen} R`;
      const section = piece(
        { num: free + 2 },
        stream(String.fromCharCode(...bytes), `${entries} /Prev ${lastSection}`),
      );
      const text = paint + holder + written(section) + ending(at + paint.length + holder.length);
      yield { kind: `a packed sheet, ${kind}${first}`, text };
    }
  }
}

/** Line ends, up to a length that the file itself may have named as its own. */
function* padded(target: Target): Generator<Forgery> {
  const text = Buffer.from(target.bytes.subarray(0, 1024)).toString("latin1");
  const named = Number(/\/Linearized 1 \/L (\d+)/.exec(text)?.[1] ?? 0);
  const length = Math.max(1, named - target.length);
  for (const [kind, sign] of Object.entries({ "line ends": "\n", "zero bytes": "\0", spaces: " " })) {
    yield { kind: `${kind} behind the file`, text: sign.repeat(length) };
  }
}

/** What stands between objects, or seems to. */
const SCRAPS = [
  "%",
  "%\n",
  "\0",
  "\f",
  "\r",
  "(",
  ")",
  "<<",
  ">>",
  "[",
  "endobj\n",
  "stream\n",
  "endstream\n",
  "xref\n",
];

/** Hidden objects, updates and scraps in any order: what nobody thought of, but the same at every run. */
export function* mixedForgeries(target: Target, count: number): Generator<Forgery> {
  const { next, pick } = randomness(count);
  const ends = Object.values(BROKEN_ENDS);
  for (let tried = 0; tried < count; tried++) {
    let text = "";
    let section = target.lastSection;
    const addUpdate = (body: string) => {
      const grown = { ...target, length: target.length + text.length, lastSection: section };
      const holder = piece({ num: target.free + Math.floor(8 * next()) }, body);
      text += update(grown, [holder], (place) => {
        section = place;
        return next() < 0.5 ? pick(ends)(place) : "";
      });
    };
    for (let parts = 1 + Math.floor(6 * next()); parts > 0; parts--) {
      const hidden = pick(Object.values(exchanged(target)))
        .map(written)
        .join("");
      const kind = pick(["hidden", "hidden", "update", "scrap"]);
      if (kind === "scrap") text += pick(SCRAPS);
      else addUpdate(kind === "update" ? "null" : pick(Object.values(HIDING_PLACES))(hidden));
    }
    yield { kind: `mixture ${tried} of ${count}`, text: text + pick(ends)(section) };
  }
}

/** Numbers from 0 to 1 that are the same for the same seed. */
function randomness(seed: number) {
  let state = seed;
  const next = () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  return { next, pick: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)]! };
}

/** All ways in which the sheet of a signed file might be exchanged without changing a signed byte. */
export function* forgeriesOf(target: Target): Generator<Forgery> {
  yield* rebuilt(target);
  yield* locked(target);
  yield* listed(target);
  yield* twoFacedPages(target);
  yield* twoFacedStreams(target);
  yield* packed(target);
  yield* padded(target);
}
