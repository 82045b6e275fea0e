/**
 * Turns glyph names into Unicode code points, using two word lists that are parsed once when the
 * module loads. The first list also serves CFF string ids, which are simply the places of its
 * words, so its order must not change. A name in hexadecimal form is decoded from its digits
 * alone. Other names go through both lists, then the letters with accents, then the numbered
 * Russian letters, and a name that none of them knows gives null.
 */
export interface NamedGlyph {
  readonly name: string;
  readonly cp: number;
}

/** From Adobe's Technical Note 5176, appendix A, with the code points of the Adobe Glyph List. */
const STANDARD_STRINGS = `
  space:20 exclam:21 quotedbl:22 numbersign:23 dollar:24 percent:25 ampersand:26 quoteright:2019 parenleft:28
  parenright:29 asterisk:2a plus:2b comma:2c hyphen:2d period:2e slash:2f zero:30 one:31 two:32 three:33 four:34
  five:35 six:36 seven:37 eight:38 nine:39 colon:3a semicolon:3b less:3c equal:3d greater:3e question:3f at:40
  A:41 B:42 C:43 D:44 E:45 F:46 G:47 H:48 I:49 J:4a K:4b L:4c M:4d N:4e O:4f P:50 Q:51 R:52 S:53 T:54 U:55 V:56
  W:57 X:58 Y:59 Z:5a bracketleft:5b backslash:5c bracketright:5d asciicircum:5e underscore:5f quoteleft:2018 a:61
  b:62 c:63 d:64 e:65 f:66 g:67 h:68 i:69 j:6a k:6b l:6c m:6d n:6e o:6f p:70 q:71 r:72 s:73 t:74 u:75 v:76 w:77
  x:78 y:79 z:7a braceleft:7b bar:7c braceright:7d asciitilde:7e exclamdown:a1 cent:a2 sterling:a3 fraction:2044
  yen:a5 florin:192 section:a7 currency:a4 quotesingle:27 quotedblleft:201c guillemotleft:ab guilsinglleft:2039
  guilsinglright:203a fi:fb01 fl:fb02 endash:2013 dagger:2020 daggerdbl:2021 periodcentered:b7 paragraph:b6
  bullet:2022 quotesinglbase:201a quotedblbase:201e quotedblright:201d guillemotright:bb ellipsis:2026
  perthousand:2030 questiondown:bf grave:60 acute:b4 circumflex:2c6 tilde:2dc macron:af breve:2d8 dotaccent:2d9
  dieresis:a8 ring:2da cedilla:b8 hungarumlaut:2dd ogonek:2db caron:2c7 emdash:2014 AE:c6 ordfeminine:aa
  Lslash:141 Oslash:d8 OE:152 ordmasculine:ba ae:e6 dotlessi:131 lslash:142 oslash:f8 oe:153 germandbls:df
  onesuperior:b9 logicalnot:ac mu:b5 trademark:2122 Eth:d0 onehalf:bd plusminus:b1 Thorn:de onequarter:bc
  divide:f7 brokenbar:a6 degree:b0 thorn:fe threequarters:be twosuperior:b2 registered:ae minus:2212 eth:f0
  multiply:d7 threesuperior:b3 copyright:a9 Aacute:c1 Acircumflex:c2 Adieresis:c4 Agrave:c0 Aring:c5 Atilde:c3
  Ccedilla:c7 Eacute:c9 Ecircumflex:ca Edieresis:cb Egrave:c8 Iacute:cd Icircumflex:ce Idieresis:cf Igrave:cc
  Ntilde:d1 Oacute:d3 Ocircumflex:d4 Odieresis:d6 Ograve:d2 Otilde:d5 Scaron:160 Uacute:da Ucircumflex:db
  Udieresis:dc Ugrave:d9 Yacute:dd Ydieresis:178 Zcaron:17d aacute:e1 acircumflex:e2 adieresis:e4 agrave:e0
  aring:e5 atilde:e3 ccedilla:e7 eacute:e9 ecircumflex:ea edieresis:eb egrave:e8 iacute:ed icircumflex:ee
  idieresis:ef igrave:ec ntilde:f1 oacute:f3 ocircumflex:f4 odieresis:f6 ograve:f2 otilde:f5 scaron:161 uacute:fa
  ucircumflex:fb udieresis:fc ugrave:f9 yacute:fd ydieresis:ff zcaron:17e
`;

/** The standard strings 1 to 228 of the CFF format by their string id, each with the character it draws. */
export const STANDARD: ReadonlyMap<number, NamedGlyph> = new Map(
  glyphsIn(STANDARD_STRINGS).map((glyph, i) => [i + 1, glyph]),
);

/**
 * The result keeps the order of the words, from which STANDARD counts its ids: "space" comes first
 * and gets 1. STANDARD calls this while the module loads, from above it, which works only for a
 * hoisted function declaration.
 */
function glyphsIn(list: string): NamedGlyph[] {
  // Without the trim, the line break that opens a list would yield an empty first word and shift
  // every string id by one.
  return list
    .trim()
    .split(/\s+/)
    .map((pair) => {
      const [name, code] = pair.split(":") as [string, string];
      return { name, cp: Number.parseInt(code, 16) };
    });
}

/** Others that documents use, from the Adobe Glyph List. It names ligatures, which some fonts name by their letters. */
const OTHER_GLYPHS = `
  ff:fb00 ffi:fb03 ffl:fb04 f_f:fb00 f_i:fb01 f_l:fb02 f_f_i:fb03 f_f_l:fb04 dotlessj:237 nbspace:a0 sfthyphen:ad
  Euro:20ac Dcroat:110 dcroat:111 Hbar:126 hbar:127 IJ:132 ij:133 kgreenlandic:138 Ldot:13f ldot:140 napostrophe:149
  Eng:14a eng:14b Tbar:166 tbar:167 longs:17f Ohorn:1a0 ohorn:1a1 Uhorn:1af uhorn:1b0 Scommaaccent:218 scommaaccent:219
  Alpha:391 Beta:392 Gamma:393 Delta:2206 Epsilon:395 Zeta:396 Eta:397 Theta:398 Iota:399 Kappa:39a Lambda:39b Mu:39c
  Nu:39d Xi:39e Omicron:39f Pi:3a0 Rho:3a1 Sigma:3a3 Tau:3a4 Upsilon:3a5 Phi:3a6 Chi:3a7 Psi:3a8 Omega:2126 alpha:3b1
  beta:3b2 gamma:3b3 delta:3b4 epsilon:3b5 zeta:3b6 eta:3b7 theta:3b8 iota:3b9 kappa:3ba lambda:3bb nu:3bd xi:3be
  omicron:3bf pi:3c0 rho:3c1 sigma1:3c2 sigma:3c3 tau:3c4 upsilon:3c5 phi:3c6 chi:3c7 psi:3c8 omega:3c9 theta1:3d1
  phi1:3d5 omega1:3d6 minute:2032 second:2033 afii61352:2116 estimated:212e arrowleft:2190 arrowup:2191 arrowright:2192
  arrowdown:2193 arrowboth:2194 partialdiff:2202 emptyset:2205 product:220f summation:2211 radical:221a infinity:221e
  angle:2220 integral:222b similar:223c approxequal:2248 notequal:2260 equivalence:2261 lessequal:2264 greaterequal:2265
  perpendicular:22a5 lozenge:25ca
`;

/**
 * Names are unique here but code points are not: "ff" and "f_f" both give 0xfb00. A name in both
 * lists would take its value from the second.
 */
const GLYPH_LIST: ReadonlyMap<string, number> = new Map(
  [...STANDARD.values(), ...glyphsIn(OTHER_GLYPHS)].map(({ name, cp }) => [name, cp]),
);

/** The code point that a glyph name stands for, null when it isn't known. */
export function glyphNameToUnicode(name: string): number | null {
  // After "uni" exactly four digits must follow, after "u" alone four to six: "uni20AC" gives
  // 0x20ac and "u1F600" gives 0x1f600, while "uni1F600" doesn't match. Lowercase digits don't
  // match either.
  const [, digits] = /^u(?:ni(?=.{4}$))?([0-9A-F]{4,6})$/.exec(name) ?? [];
  // The list has to come before the accents: "Scommaaccent" is 0x218 there, but an S joined with
  // the mark for "commaaccent" would compose to 0x15e.
  if (digits === undefined) return GLYPH_LIST.get(name) ?? accentedLetter(name) ?? cyrillicLetter(name);
  const codePoint = Number.parseInt(digits, 16);
  // Six digits can exceed the last code point, and surrogates are no characters by themselves, so
  // "u110000" and "uniD800" both give null.
  const isSurrogate = codePoint >= 0xd800 && codePoint <= 0xdfff;
  return codePoint > 0x10ffff || isSurrogate ? null : codePoint;
}

/** The accents that the Adobe Glyph List names behind a letter, as characters that join the one before them. */
const ACCENTS: ReadonlyMap<string, string> = new Map([
  ["grave", "\u0300"],
  ["acute", "\u0301"],
  ["circumflex", "\u0302"],
  ["tilde", "\u0303"],
  ["macron", "\u0304"],
  ["breve", "\u0306"],
  ["dotaccent", "\u0307"],
  ["dieresis", "\u0308"],
  ["ring", "\u030a"],
  ["hungarumlaut", "\u030b"],
  ["caron", "\u030c"],
  ["commaaccent", "\u0327"],
  ["cedilla", "\u0327"],
  ["ogonek", "\u0328"],
]);

/** "ccaron" is a c with a caron. */
function accentedLetter(name: string): number | null {
  const accent = ACCENTS.get(name.slice(1));
  // NFC joins the letter and its accent into one character where Unicode has one: "ccaron" becomes
  // 0x10d. For "qcaron" there is none, so two characters remain and the result is null.
  const letter = accent && /^[A-Za-z]/.test(name) ? (name[0] + accent).normalize("NFC") : "";
  return letter.length === 1 ? letter.charCodeAt(0) : null;
}

/** The list numbers Russian letters in the order of the alphabet, in which the seventh stands apart in Unicode. */
function cyrillicLetter(name: string): number | null {
  // A name of another form gives NaN, which fails every comparison below and so ends in null.
  const number = Number(/^afii(100\d\d)$/.exec(name)?.[1]);
  for (const [first, letter, seventh] of [
    [10_017, 0x410, 0x401],
    [10_065, 0x430, 0x451],
  ]) {
    const place = number - first;
    if (place === 6) return seventh;
    // Behind the seventh letter the places run one ahead of Unicode. "afii10024" has place 7 and
    // gives 0x410 + 7 - 1 = 0x416, and place 32 ends the alphabet at 0x42f.
    if (place >= 0 && place <= 32) return letter + place - Number(place > 6);
  }
  return null;
}
