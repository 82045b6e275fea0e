import { STANDARD } from "../cff/glyphNames";

/** What the codes of a font mean: the names of glyphs, and characters. */

/** The standard strings 229 to 390 of Adobe's Technical Note 5176, appendix A. */
const EXPERT_STRINGS = `
  exclamsmall Hungarumlautsmall dollaroldstyle dollarsuperior ampersandsmall Acutesmall parenleftsuperior
  parenrightsuperior twodotenleader onedotenleader zerooldstyle oneoldstyle twooldstyle threeoldstyle fouroldstyle
  fiveoldstyle sixoldstyle sevenoldstyle eightoldstyle nineoldstyle commasuperior threequartersemdash periodsuperior
  questionsmall asuperior bsuperior centsuperior dsuperior esuperior isuperior lsuperior msuperior nsuperior osuperior
  rsuperior ssuperior tsuperior ff ffi ffl parenleftinferior parenrightinferior Circumflexsmall hyphensuperior
  Gravesmall Asmall Bsmall Csmall Dsmall Esmall Fsmall Gsmall Hsmall Ismall Jsmall Ksmall Lsmall Msmall Nsmall Osmall
  Psmall Qsmall Rsmall Ssmall Tsmall Usmall Vsmall Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted rupiah
  Tildesmall exclamdownsmall centoldstyle Lslashsmall Scaronsmall Zcaronsmall Dieresissmall Brevesmall Caronsmall
  Dotaccentsmall Macronsmall figuredash hypheninferior Ogoneksmall Ringsmall Cedillasmall questiondownsmall oneeighth
  threeeighths fiveeighths seveneighths onethird twothirds zerosuperior foursuperior fivesuperior sixsuperior
  sevensuperior eightsuperior ninesuperior zeroinferior oneinferior twoinferior threeinferior fourinferior fiveinferior
  sixinferior seveninferior eightinferior nineinferior centinferior dollarinferior periodinferior commainferior
  Agravesmall Aacutesmall Acircumflexsmall Atildesmall Adieresissmall Aringsmall AEsmall Ccedillasmall Egravesmall
  Eacutesmall Ecircumflexsmall Edieresissmall Igravesmall Iacutesmall Icircumflexsmall Idieresissmall Ethsmall
  Ntildesmall Ogravesmall Oacutesmall Ocircumflexsmall Otildesmall Odieresissmall OEsmall Oslashsmall Ugravesmall
  Uacutesmall Ucircumflexsmall Udieresissmall Yacutesmall Thornsmall Ydieresissmall 001.000 001.001 001.002 001.003
  Black Bold Book Light Medium Regular Roman Semibold
`
  .trim()
  .split(/\s+/);

/** A standard string of the CFF format. */
export function standardString(id: number): string | null {
  if (id === 0) return ".notdef";
  return STANDARD.get(id)?.name ?? EXPERT_STRINGS[id - STANDARD.size - 1] ?? null;
}

/** The standard encoding, in runs: the first code, its string id and how many follow on. */
const STANDARD_CODES = [
  ...[
    [32, 1, 95],
    [161, 96, 15],
    [177, 111, 4],
    [182, 115, 8],
    [191, 123, 1],
    [193, 124, 8],
    [202, 132, 2],
  ],
  ...[
    [205, 134, 4],
    [225, 138, 1],
    [227, 139, 1],
    [232, 140, 4],
    [241, 144, 1],
    [245, 145, 1],
    [248, 146, 4],
  ],
];

export function standardGlyphName(code: number): string | null {
  const run = STANDARD_CODES.find(([first, , count]) => code >= first && code < first + count);
  return run ? standardString(run[1] + code - run[0]) : null;
}

/** The characters of the codes 128 to 159 in Windows, whose `TextDecoder` Node takes for Latin-1. */
const WINDOWS_CHARACTERS = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";
const macintosh = new TextDecoder("macintosh");

/** The code point that a code has where a font tells nothing. */
export function windowsCharacter(code: number): number {
  return WINDOWS_CHARACTERS.charCodeAt(code - 128) || code;
}

const NAMES: ReadonlyMap<number, string> = new Map([
  ...Array.from(STANDARD.values(), ({ name, cp }) => [cp, name] as const),
  [0x20ac, "Euro"],
  [0xa0, "space"],
  [0xad, "hyphen"],
]);

export type BaseEncoding = "WinAnsiEncoding" | "MacRomanEncoding" | "StandardEncoding";

/** The names that a code can have, the likeliest first. */
export function namesOfCode(code: number, base: BaseEncoding | null): readonly string[] {
  if (code === 39) return ["quotesingle", "quoteright"];
  if (code === 96) return ["grave", "quoteleft"];
  const isStandard = code < 127 || base === null || base === "StandardEncoding";
  if (isStandard) return [standardGlyphName(code) ?? []].flat();
  const isMacintosh = base === "MacRomanEncoding";
  const character = isMacintosh ? macintosh.decode(Uint8Array.of(code)).codePointAt(0)! : windowsCharacter(code);
  const name = NAMES.get(character);
  return name ? [name] : [];
}
