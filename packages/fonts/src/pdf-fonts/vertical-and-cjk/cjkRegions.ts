/** Japanese, simplified Chinese, traditional Chinese or Korean. */
export type CjkRegion = "jp" | "sc" | "tc" | "kr";

/**
 * An ordering without an entry, such as "Identity", yields null, and cjkFontTraits then turns to
 * the name of the CMap.
 */
const ORDERINGS: ReadonlyMap<string, CjkRegion> = new Map([
  ["Japan1", "jp"],
  ["GB1", "sc"],
  ["CNS1", "tc"],
  ["Korea1", "kr"],
]);

/**
 * Case counts, and each pattern is tied to the start of the name. The `$` lets the shortest
 * Japanese names match only as a whole: "H" and "EUC-V" give "jp", while "Identity-H" matches
 * nothing.
 */
const CMAP_NAMES: readonly (readonly [CjkRegion, RegExp])[] = [
  ["sc", /^(Uni)?GB/],
  ["tc", /^(B5|ETen|ETHK|HK(scs|dla|dlb|gccs|m)|(Uni)?CNS)/],
  ["kr", /^(KSC|UniKS)/],
  ["jp", /^(UniJIS|90ms|90pv|83pv|78|(Add|Ext)-RKSJ|Hankaku|Hiragino|Katakana|Roman|WP-Symbol|NWP|(EUC-)?[HV]$)/],
];

/** Parts of font names. Korean faces come before Japanese ones, which are told by a mere "Gothic". */
const FONT_NAMES: readonly (readonly [CjkRegion, RegExp])[] = [
  [
    "sc",
    /Sim(Sun|Hei|Kai|Fang)|FangSong|ST(Song|Heiti|Kaiti|Xihei)|YaHei|Adobe(Song|Heiti|Kaiti)|(Songti|PingFang) SC|KaiTi_GB|LiSu|YouYuan|DengXian/i,
  ],
  ["tc", /MingLiU|M(Sung|Hei|Kai|Fang)|AdobeMing|DFKai|JhengHei|(Songti|PingFang) TC|LiSong|BiauKai/i],
  [
    "kr",
    /Batang|Gulim|Dotum|Gungsuh|HY(SMyeongJo|Gothic|MyeongJo|ShortSamul)|Malgun|Baekmuk|Myungjo|Nanum(Gothic|Myeongjo)|Apple SD Gothic/i,
  ],
  ["jp", /Gothic|Mincho|Heisei|Ryumin|Kozuka|Kozmin|Meiryo|Hiragino|HG[a-z]|IPA|Takao|Kaku|Maru|Midashi/i],
];

export function cjkRegionOfOrdering(ordering: string | null | undefined): CjkRegion | null {
  return ORDERINGS.get(ordering ?? "") ?? null;
}

export function cjkRegionOfCMapName(name: string | null | undefined): CjkRegion | null {
  return firstMatch(CMAP_NAMES, name ?? "");
}

/**
 * The subset tag goes first because its letters could match a rule: "ABCIPA+Century" would pass
 * for Japanese by its "IPA".
 */
export function cjkRegionOfFontName(name: string | null | undefined): CjkRegion | null {
  return firstMatch(FONT_NAMES, withoutSubsetTag(name ?? ""));
}

/**
 * The order of the rules decides between several matches: "NanumGothic" fits both "kr" and "jp",
 * and "kr" stands first.
 */
function firstMatch(rules: readonly (readonly [CjkRegion, RegExp])[], name: string): CjkRegion | null {
  return rules.find(([, pattern]) => pattern.test(name))?.[0] ?? null;
}

export function withoutSubsetTag(name: string): string {
  return name.replace(/^[A-Z]{6}\+/, "");
}

/**
 * All in lower case, since a name's parts are lowered before the lookup. Only a whole part counts,
 * hence the joined "bolditalic".
 */
const STYLE_WORDS: ReadonlySet<string> = new Set(
  (
    "thin extralight ultralight demilight semilight light book regular normal medium demibold semibold bold extrabold " +
    "ultrabold black heavy extrablack ultrablack roman italic oblique ultracondensed extracondensed condensed " +
    "semicondensed semiexpanded expanded extraexpanded ultraexpanded bolditalic"
  ).split(" "),
);

/** The name of a PDF font without its style, as the renderer asks the page for it. */
export function familyFromFontName(name: string): string {
  // White space goes before the split, so "A_B  C-Italic" falls into "A", "BC" and "Italic" and
  // ends as "A BC". A name of mere style words gives an empty string, which cjkFontTraits drops.
  return name
    .replace(/\s+/g, "")
    .split(/[-,_+]+/)
    .filter((part) => part !== "" && !STYLE_WORDS.has(part.toLowerCase()))
    .join(" ");
}
