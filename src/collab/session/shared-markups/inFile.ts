import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readXfdf, readXfdfCommands, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { localName, makeJsonElement, textOf } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { SessionMarkup } from "../protocol/sessionRecords";

/**
 * Servers can't take large pictures. Those that came with the drawing everybody has in its file: a text of this kind stands
 * for such a markup, so that it can be changed, answered and deleted like all others. Pages that don't know this text leave
 * the markup as it is.
 */
const ELEMENT = "quorvel-in-file";

type SentMarkup = Pick<SessionMarkup, "id" | "payload">;

/** For a markup of this author's as the file has it. */
export function inFilePayload(author: string | null): string {
  return payloadWith({ author });
}

/** For one that was changed since, but for its picture; null where that isn't the one `inFile`. Fails for what can't be read. */
export function changedInFilePayload(sent: SentMarkup, inFile: Annotation | undefined): string | null {
  if (inFile?.type !== "stamp") return null;
  const markup = markupIn(sent);
  if (markup?.type !== "stamp" || !markup.image) return null;
  if (markup.image.dataBase64 !== inFile.image?.dataBase64) return null;
  return payloadWith({ author: markup.author, changed: writeXfdf([{ ...markup, image: null }]) });
}

export function isInFile({ payload }: Pick<SessionMarkup, "payload">): boolean {
  return payload.includes(`<${ELEMENT}>`);
}

/** The markup that the text describes, or stands for. Fails for what can't be read. */
export function markupIn({ id, payload }: SentMarkup, inFile?: Annotation): Annotation | undefined {
  if (!isInFile({ payload })) {
    const { add, modify } = readXfdfCommands(payload);
    return [...add, ...modify].find((markup) => markup.id === id);
  }
  const { changed } = fieldsIn(payload);
  const [markup] = typeof changed === "string" ? readXfdf(changed).annotations : [];
  const isChanged = markup?.id === id && markup.type === "stamp" && inFile?.type === "stamp";
  return isChanged ? { ...markup, image: inFile.image } : inFile;
}

/** Null for what nobody has signed. Fails for what can't be read. */
export function authorIn(markup: SentMarkup): string | null {
  const author = isInFile(markup) ? fieldsIn(markup.payload).author : markupIn(markup)?.author;
  return typeof author === "string" && author ? author : null;
}

function payloadWith(fields: Readonly<Record<string, string | null>>): string {
  return writeXfdf([], { other: [makeJsonElement(ELEMENT, fields)] });
}

function fieldsIn(payload: string): Readonly<Record<string, unknown>> {
  const element = readXfdf(payload).other.find(({ name }) => localName(name) === ELEMENT);
  const fields = element && parseJson(textOf(element));
  return isPlainObject(fields) ? fields : {};
}
