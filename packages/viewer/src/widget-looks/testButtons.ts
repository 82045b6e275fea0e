import { testDrawing } from "../document/testDrawings";

/** A form XObject 10 wide and 20 high: red below, blue above. */
export const ICON = 300;
/** A green and a yellow form XObject, 20 by 20. */
export const GREEN_FORM = 301;
export const YELLOW_FORM = 302;

interface ButtonDrawingOptions {
  /** The form's fields, where they aren't the widgets themselves. */
  readonly fields?: string;
  /** Further objects by number. */
  readonly objects?: Readonly<Record<number, string>>;
  readonly formEntries?: string;
  readonly pageEntries?: string;
}

/** A drawing of one page with form widgets, numbered from 100, each given by its own entries. */
export function buttonDrawing(widgets: readonly string[], options: ButtonDrawingOptions = {}): Uint8Array {
  const refs = `[${widgets.map((_, i) => `${100 + i} 0 R`).join(" ")}]`;
  const { fields = refs, objects = {}, formEntries = "", pageEntries = "" } = options;
  return testDrawing(["0.9 g 0 0 200 100 re f"], {
    pageEntries: `/Annots ${refs} ${pageEntries}`,
    more(file) {
      const form = `<< /Fields ${fields} /DR << /Font << /Helv 3 0 R >> >> ${formEntries} >>`;
      file.object(1, `<< /Type /Catalog /Pages 2 0 R /AcroForm ${form} >>`);
      widgets.forEach((entries, i) => {
        file.object(100 + i, `<< /Type /Annot /Subtype /Widget /F 4 ${entries} >>`);
      });
      for (const [num, body] of Object.entries(objects)) file.object(Number(num), body);
      const form20 = "/Type /XObject /Subtype /Form /BBox [0 0 20 20]";
      file.stream(
        ICON,
        "/Type /XObject /Subtype /Form /BBox [0 20 10 0]",
        "1 0 0 rg 0 0 10 10 re f 0 0 1 rg 0 10 10 10 re f",
      );
      file.stream(GREEN_FORM, form20, "0 1 0 rg 0 0 20 20 re f");
      file.stream(YELLOW_FORM, form20, "1 1 0 rg 0 0 20 20 re f");
    },
  });
}
