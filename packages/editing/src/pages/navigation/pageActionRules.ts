/** What is told of page actions without reading the file, which takes the PDF library. */
import { indexOf } from "@quorvel/pdf/objects/syntax/byteSearch";

export const MAX_URI_LENGTH = 2048;

export type PageAction = WritablePageAction | { readonly kind: "unsupported"; readonly name: string };

export type WritablePageAction =
  { readonly kind: "goto"; readonly page: number } | { readonly kind: "uri"; readonly uri: string };

export interface OpenCloseActions {
  readonly open: PageAction | null;
  readonly close: PageAction | null;
}

/** What isn't given stays as it is, and null takes it away. */
export interface PageActionEdit {
  readonly page: number;
  readonly open?: WritablePageAction | null;
  readonly close?: WritablePageAction | null;
}

/** Controls, white space and the marks that make an address look like another one. */
const UNSAFE_CHARACTERS =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what no address may hold.
  /[\u0000-\u0020\u007f-\u009f\u00ad\u061c\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/;

/** An address as it is when it may be opened, else null. */
export function safeUri(text: string): string | null {
  if (text === "" || text.length > MAX_URI_LENGTH || UNSAFE_CHARACTERS.test(text) || !URL.canParse(text)) return null;
  const { protocol, username, password } = new URL(text);
  const isWeb = protocol === "http:" || protocol === "https:";
  return isWeb && username === "" && password === "" ? text : null;
}

/** Whether it is worth reading a file for page actions. Object streams may hide them. */
export function mayHavePageActions(bytes: Uint8Array): boolean {
  return indexOf(bytes, "/AA") >= 0 || indexOf(bytes, "/ObjSt") >= 0;
}
