const FAMILIES = [
  {
    names: /times|serif|roman|georgia|garamond/,
    except: /sans/,
    faces: "Times-Roman Times-Bold Times-Italic Times-BoldItalic",
  },
  { names: /courier|mono|consol/, faces: "Courier Courier-Bold Courier-Oblique Courier-BoldOblique" },
  { names: /(?:)/, faces: "Helvetica Helvetica-Bold Helvetica-Oblique Helvetica-BoldOblique" },
];

/** The standard font that comes closest to a font. What isn't given is read from the font's name. */
export function standardSubstituteFont(baseFont: string, bold?: boolean, italic?: boolean): string {
  const name = baseFont.toLowerCase();
  const isBold = bold ?? /bold|black|heavy|semibold/.test(name);
  const isItalic = italic ?? /italic|oblique/.test(name);
  const family = FAMILIES.find(({ names, except }) => names.test(name) && !except?.test(name)) ?? FAMILIES[2];
  return family.faces.split(" ")[(isBold ? 1 : 0) + (isItalic ? 2 : 0)];
}
