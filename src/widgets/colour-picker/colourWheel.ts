import { hexToRgb, rgbToHex } from "@app/state/theme/colourMixing";

/** Hue in degrees from 0 to 360; saturation and brightness from 0 to 1. */
export interface Hsv {
  readonly hue: number;
  readonly saturation: number;
  readonly brightness: number;
}

/** Pixels of the canvas, which is shown at half that size. */
export const WHEEL_PIXELS = 360;

type Channels = readonly [red: number, green: number, blue: number];

/** From 0 to 255, with fractions. */
function channelsOf({ hue, saturation, brightness }: Hsv): Channels {
  const channel = (n: number) => {
    const k = (n + hue / 60) % 6;
    return 255 * brightness * (1 - saturation * Math.max(0, Math.min(k, 4 - k, 1)));
  };
  return [channel(5), channel(3), channel(1)];
}

export function hsvToHex(colour: Hsv): string {
  return rgbToHex(...channelsOf(colour));
}

export function hexToHsv(colour: string): Hsv {
  const [red, green, blue] = hexToRgb(colour).map((channel) => channel / 255) as [number, number, number];
  const brightness = Math.max(red, green, blue);
  const chroma = brightness - Math.min(red, green, blue);
  const saturation = brightness === 0 ? 0 : chroma / brightness;
  if (chroma === 0) return { hue: 0, saturation, brightness };
  const sector =
    brightness === red
      ? (green - blue) / chroma
      : brightness === green
        ? (blue - red) / chroma + 2
        : (red - green) / chroma + 4;
  return { hue: (sector * 60 + 360) % 360, saturation, brightness };
}

/** Every hue round the centre, from grey to full colour. */
export function drawColourWheel(canvas: HTMLCanvasElement): void {
  const context = canvas.getContext("2d");
  if (!context) return;
  const radius = WHEEL_PIXELS / 2;
  const picture = context.createImageData(WHEEL_PIXELS, WHEEL_PIXELS);
  for (let y = 0; y < WHEEL_PIXELS; y++) {
    for (let x = 0; x < WHEEL_PIXELS; x++) {
      const at = wheelPoint(x + 0.5 - radius, y + 0.5 - radius, radius);
      if (at.distance > 1) continue;
      const channels = channelsOf({ hue: at.hue, saturation: at.distance, brightness: 1 });
      picture.data.set([...channels.map(Math.round), 255], 4 * (y * WHEEL_PIXELS + x));
    }
  }
  context.putImageData(picture, 0, 0);
}

/** The hue in the direction of a point, and its distance from the centre as a share of the radius. */
export function wheelPoint(dx: number, dy: number, radius: number): { hue: number; distance: number } {
  const degrees = (Math.atan2(dy, dx) * 180) / Math.PI;
  return { hue: (degrees + 360) % 360, distance: Math.hypot(dx, dy) / radius };
}
