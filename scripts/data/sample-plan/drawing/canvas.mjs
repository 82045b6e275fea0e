import { line, ring } from "./geometry.mjs";

export const POINTS_PER_MILLIMETRE = 72 / 25.4;

export const INK = "#22262a";
export const PAPER = "#ffffff";
export const ACCENT = "#b4442c";

/**
 * The office's pens: millimetres on paper and a colour. Viewers draw the thinnest lines a whole pixel wide, so patterns
 * get their lightness from the colour.
 */
export const PENS = {
  cut: { width: 0.4, colour: INK },
  outline: { width: 0.3, colour: INK },
  edge: { width: 0.2, colour: INK },
  fine: { width: 0.13, colour: "#5c636a" },
  faint: { width: 0.1, colour: "#a4abb0" },
  hatch: { width: 0.1, colour: "#c3c8cc" },
  floor: { width: 0.09, colour: "#e2e5e7" },
};

export const dashed = (pen, ...dash) => ({ ...pen, dash });

const number = (value) => String(Math.round(value * 1000) / 1000);
const numbers = (values) => values.map(number).join(" ");

function colourNumbers(colour) {
  const parts = [1, 3, 5].map((start) => Number.parseInt(colour.slice(start, start + 2), 16) / 255);
  return numbers(parts.every((part) => part === parts[0]) ? parts.slice(0, 1) : parts);
}

const setColour = (colour, grey, rgb) => {
  const values = colourNumbers(colour);
  return `${values} ${values.includes(" ") ? rgb : grey}`;
};

const hex = (value) => value.toString(16).padStart(4, "0");

/** `[a, b, c, d, e, f]`: x' = a x + c y + e, y' = b x + d y + f. */
const joined = ([a, b, c, d, e, f], [a2, b2, c2, d2, e2, f2]) => [
  a2 * a + b2 * c,
  a2 * b + b2 * d,
  c2 * a + d2 * c,
  c2 * b + d2 * d,
  e2 * a + f2 * c + e,
  e2 * b + f2 * d + f,
];

/**
 * The content of a sheet. Shapes are given in the units of the drawing at hand, pens and letters always in millimetres
 * on paper. Outside of `place`, the drawing is the sheet itself in millimetres.
 */
export class Canvas {
  #operators = [];
  #matrix = [POINTS_PER_MILLIMETRE, 0, 0, POINTS_PER_MILLIMETRE, 0, 0];
  #layer = null;
  #openLayer = null;
  #set = {};
  #faces;
  layers = new Set();

  constructor(faces) {
    this.#faces = faces;
    this.#operators.push("1 j 1 J");
  }

  /** How much of the drawing at hand a millimetre on paper shows. */
  get millimetre() {
    const [a, b] = this.#matrix;
    return POINTS_PER_MILLIMETRE / Math.hypot(a, b);
  }

  /** Draws at a place, with a scale, a turn in degrees against the clock and, if asked, mirrored across its x axis. */
  place({ at = [0, 0], scale = 1, turn = 0, mirror = false }, draw) {
    const outer = this.#matrix;
    const angle = (turn * Math.PI) / 180;
    const [cos, sin] = [Math.cos(angle) * scale, Math.sin(angle) * scale];
    const side = mirror ? -1 : 1;
    this.#matrix = joined(outer, [cos, sin, -sin * side, cos * side, ...at]);
    draw();
    this.#matrix = outer;
  }

  /** What follows can be shown and hidden under this name. */
  layer(name) {
    this.#layer = name;
    this.layers.add(name);
    return this;
  }

  /** Draws only what lies within an outline. */
  within(outline, draw) {
    this.#leaveLayer();
    this.#operators.push("q", ...ring(outline).map((step) => this.#step(step)), "W n");
    draw();
    this.#leaveLayer();
    this.#operators.push("Q");
    this.#set = {};
  }

  pointOnPage([x, y]) {
    const [a, b, c, d, e, f] = this.#matrix;
    return [a * x + c * y + e, b * x + d * y + f];
  }

  stroke(shape, pen) {
    this.paint(shape, { pen });
  }

  fill(shape, colour) {
    this.paint(shape, { colour });
  }

  /** Fills, then draws the edge; `holes` leaves out what an odd number of outlines doesn't cover. */
  paint(shape, { colour, pen, holes = false }) {
    if (!shape.length) return;
    this.#enterLayer();
    if (colour) this.#change("colour", setColour(colour, "g", "rg"));
    if (pen) this.#setPen(pen);
    const painted = colour && pen ? "B" : colour ? "f" : "S";
    this.#operators.push(...shape.map((step) => this.#step(step)), painted + (holes && colour ? "*" : ""));
  }

  polygon(points, paint) {
    this.paint(ring(points), paint);
  }

  polyline(points, pen) {
    this.paint(line(points), { pen });
  }

  /** The width of a text on paper, in millimetres; `size` is the height of its capitals. */
  textWidth(text, size, face = "regular") {
    const { widthOf, capitalHeight } = this.#faces[face];
    return (widthOf(text) * size) / capitalHeight;
  }

  /** `align` is the share of the text that stands before the point; `turn` is in degrees. */
  text(text, point, { size = 1.8, face = "regular", align = 0, turn = 0, colour = INK } = {}) {
    if (!text) return;
    this.#enterLayer();
    const { capitalHeight, shape } = this.#faces[face];
    const [a, b] = this.#matrix;
    const angle = Math.atan2(b, a) + (turn * Math.PI) / 180;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const fontSize = (size * POINTS_PER_MILLIMETRE * 1000) / capitalHeight;
    const before = this.textWidth(text, size, face) * align * POINTS_PER_MILLIMETRE;
    const [x, y] = this.pointOnPage(point);
    this.#change("colour", setColour(colour, "g", "rg"));
    const glyphs = shape(text).map(({ glyph, width, advance }) => {
      const kern = Math.round(width - advance);
      return kern ? `${hex(glyph)}>${kern}<` : hex(glyph);
    });
    this.#operators.push(
      `BT /${face} ${number(fontSize)} Tf`,
      `${numbers([cos, sin, -sin, cos, x - before * cos, y - before * sin])} Tm`,
      `[<${glyphs.join("")}>] TJ ET`.replace("<>", ""),
    );
  }

  content() {
    return `${[...this.#operators, ...(this.#openLayer ? ["EMC"] : [])].join("\n")}\n`;
  }

  #step([operator, ...values]) {
    if (operator === "Z") return "h";
    const points = [];
    for (let index = 0; index < values.length; index += 2) {
      points.push(...this.pointOnPage([values[index], values[index + 1]]));
    }
    return `${numbers(points)} ${operator.toLowerCase()}`;
  }

  #leaveLayer() {
    if (this.#openLayer) this.#operators.push("EMC");
    this.#openLayer = null;
  }

  #enterLayer() {
    if (this.#layer === this.#openLayer) return;
    this.#leaveLayer();
    this.#operators.push(`/OC /${layerKey(this.#layer)} BDC`);
    this.#openLayer = this.#layer;
  }

  #setPen({ width, colour, dash = [] }) {
    this.#change("pen", `${number(width * POINTS_PER_MILLIMETRE)} w`);
    this.#change("stroke", setColour(colour, "G", "RG"));
    this.#change("dash", `[${numbers(dash.map((length) => length * POINTS_PER_MILLIMETRE))}] 0 d`);
  }

  #change(name, operator) {
    if (this.#set[name] === operator) return;
    this.#set[name] = operator;
    this.#operators.push(operator);
  }
}

/** The name by which a page's content refers to a layer. */
export const layerKey = (name) => name.replace(/[^A-Za-z]/g, "");
