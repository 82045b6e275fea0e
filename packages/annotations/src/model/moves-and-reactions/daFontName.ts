/** The font names that default appearances use: regular, bold, italic, bold italic. */
const BASE_FONTS = [
  { family: /^times/i, names: ["TiRo", "TiBo", "TiIt", "TiBI"] },
  { family: /^courier/i, names: ["Cour", "CoBo", "CoOb", "CoBO"] },
  { family: /^(?:helv|arial$|sans-serif$)/i, names: ["Helv", "HeBo", "HeOb", "HeBO"] },
];

export function daFontName(family: string, bold = false, italic = false): string {
  const base = BASE_FONTS.find((font) => font.family.test(family));
  return base ? base.names[Number(bold) + 2 * Number(italic)] : family.replace(/[^\w-]/g, "");
}
