import { isDict, type PageCopySource, resolveValue } from "@quorvel/pdf/files/page-copy";
import { isNameValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax";

/** What the fields of a form get from it when a reader draws them. */
export interface FormLook {
  readonly needsAppearances: boolean;
  /** The fonts' own names, by those that the fields use. */
  readonly fonts: ReadonlyMap<string, string | null>;
}

export async function formLookOf(source: PageCopySource, catalog: PdfDict): Promise<FormLook> {
  const dictOf = async (holder: PdfDict | null, key: string) => {
    const value = await resolveValue(source, holder?.entries.get(key));
    return isDict(value) ? value : null;
  };
  const form = await dictOf(catalog, "AcroForm");
  const listed = await dictOf(await dictOf(form, "DR"), "Font");
  const fonts = new Map<string, string | null>();
  for (const name of listed?.entries.keys() ?? []) {
    const face: PdfValue | undefined = (await dictOf(listed, name))?.entries.get("BaseFont");
    fonts.set(name, isNameValue(face) ? face.name : null);
  }
  return { needsAppearances: (await resolveValue(source, form?.entries.get("NeedAppearances"))) === true, fonts };
}

/** Whether fields of both can be in one form and look as they did. */
export function canShareForm(one: FormLook, other: FormLook): boolean {
  const isSameFont = ([name, font]: [string, string | null]) => !one.fonts.has(name) || one.fonts.get(name) === font;
  return one.needsAppearances === other.needsAppearances && [...other.fonts].every(isSameFont);
}
