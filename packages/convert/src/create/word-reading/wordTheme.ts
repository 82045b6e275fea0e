import { clamp } from "@quorvel/core/geometry/numbers";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { hexText } from "@quorvel/core/hexText";
import { firstNamed } from "../source-files/packageXml";
import { isColour, officeAttribute, officeChild } from "./officeValues";

const LONGEST_FACE = 64;

/** What documents call the colours of a theme, besides the accents. */
const OTHER_NAMES: Readonly<Record<string, readonly string[]>> = {
  dk1: ["dark1", "text1"],
  lt1: ["light1", "background1"],
  dk2: ["dark2", "text2"],
  lt2: ["light2", "background2"],
  hlink: ["hyperlink"],
  folHlink: ["followedHyperlink"],
};
const ACCENTS = [1, 2, 3, 4, 5, 6].map((number) => `accent${number}`);

/** The fonts and colours that a document names by their place in its theme. */
export class WordTheme {
  readonly #colours = new Map<string, string>();
  readonly #faces: Readonly<Record<"major" | "minor", string | null>>;

  constructor(root: XmlElement | null) {
    const faceOf = (name: string) => {
      const font = root && firstNamed(root, name);
      return officeAttribute(officeChild(font, "latin"), "typeface")?.slice(0, LONGEST_FACE) || null;
    };
    this.#faces = { major: faceOf("majorFont"), minor: faceOf("minorFont") };
    const scheme = root && firstNamed(root, "clrScheme");
    for (const name of [...Object.keys(OTHER_NAMES), ...ACCENTS]) {
      const entry = officeChild(scheme, name);
      const system = officeChild(entry, "sysClr");
      const colour = [
        officeAttribute(officeChild(entry, "srgbClr")),
        officeAttribute(system),
        officeAttribute(system, "lastClr"),
      ].find(isColour);
      if (colour) for (const known of OTHER_NAMES[name] ?? [name]) this.#colours.set(known, colour.toLowerCase());
    }
  }

  /** The name of the font that an `rFonts` asks for. */
  face(fonts: XmlElement | null): string | null {
    const named = officeAttribute(fonts, "ascii") ?? officeAttribute(fonts, "hAnsi");
    if (named !== null) return named;
    const place = officeAttribute(fonts, "asciiTheme") ?? officeAttribute(fonts, "hAnsiTheme") ?? "";
    if (place.startsWith("major")) return this.#faces.major;
    return place.startsWith("minor") ? this.#faces.minor : null;
  }

  /** The colour in an attribute, or that of the theme which stands for it. */
  colour(element: XmlElement | null, attribute: "val" | "color"): string | null {
    return this.#named(element, "theme", "Color") ?? officeAttribute(element, attribute);
  }

  fill(shading: XmlElement | null): string | null {
    return this.#named(shading, "themeFill", "") ?? officeAttribute(shading, "fill");
  }

  #named(element: XmlElement | null, prefix: "theme" | "themeFill", name: "Color" | ""): string | null {
    const colour = this.#colours.get(officeAttribute(element, `${prefix}${name}`) ?? "");
    return colour
      ? shadeTint(colour, officeAttribute(element, `${prefix}Shade`), officeAttribute(element, `${prefix}Tint`))
      : null;
  }
}

/** Makes a colour darker, then lighter, by parts of 255 in hexadecimal digits. */
export function shadeTint(colour: string, shade: string | null, tint: string | null): string {
  const [darker, lighter] = [shareOf(shade), shareOf(tint)];
  if (darker === null && lighter === null) return colour.toUpperCase();
  const value = Number.parseInt(colour, 16);
  const channels = [value >> 16, (value >> 8) & 255, value & 255].map((channel) => channel / 255);
  const [most, least] = [Math.max(...channels), Math.min(...channels)];
  const before = (most + least) / 2;
  let lightness = before * (darker ?? 1);
  if (lighter !== null) lightness = lightness * lighter + 1 - lighter;
  lightness = clamp(lightness, 0, 1);
  // Hue and saturation stay, so every channel keeps its share of the distance between the middle and the edge.
  const reach = (light: number) => 1 - Math.abs(2 * light - 1);
  const scale = reach(before) === 0 ? 0 : reach(lightness) / reach(before);
  const bytes = channels.map((channel) => Math.round(255 * clamp(lightness + (channel - before) * scale, 0, 1)));
  return hexText(bytes).toUpperCase();
}

function shareOf(digits: string | null): number | null {
  return /^[\da-f]{1,2}$/i.test(digits ?? "") ? Number.parseInt(digits!, 16) / 255 : null;
}
