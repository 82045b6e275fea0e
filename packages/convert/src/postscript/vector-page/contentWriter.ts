/*
 * Turns the operators of a page's content into lines of a `PageProgram`. `write` offers each
 * operator to one group after another until one takes it. Line styles and matrices go straight
 * into the program, while colours, text settings and whether the path has a point are kept in a
 * state object. That object is pushed and popped along with gsave and grestore, so both sides must
 * stay in step. Colours are written when something is painted, since PostScript has one current
 * colour for filling and stroking. Forms run through `write` again, with resources of their own.
 */
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import {
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isNameOperand,
  isStringOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { boxEntry, matrixEntry } from "@quorvel/editing/pages/content/pictures/appearancePlacement";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import type { PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { writeImage } from "../images";
import { type PageProgram, psMatrix, psNumber, psNumbers } from "../pageProgram";
import { refuseVector, VECTOR_LIMITS } from "../vectorLimits";
import {
  blackOf,
  type ColourFamily,
  colourCommand,
  type DrawingState,
  FIRST_STATE,
  type VectorTextState,
} from "./drawingState";
import { GlyphDrawing, isFlatMatrix } from "./glyphDrawing";
import type { VectorResources } from "./resources";

/**
 * Forms count towards this too, as each saves a state around its content.
 */
const MAX_SAVED_STATES = 256;
const MAX_DASHES = 32;
const MAX_TEXT_ITEMS = 100_000;
const TEXT_MODES = 8;

/** Each with the number of its operands. They go on from a point that is there. */
const SEGMENTS: Readonly<Record<string, readonly [count: number, write: (values: readonly number[]) => string]>> = {
  l: [2, (values) => `${psNumbers(values)} lineto`],
  c: [6, (values) => `${psNumbers(values)} curveto`],
  v: [4, (values) => `currentpoint ${psNumbers(values)} curveto`],
  y: [4, (values) => `${psNumbers([...values, ...values.slice(2)])} curveto`],
};

/**
 * The parts of a painting, done in this order: close the path, fill it, stroke it.
 */
interface Painting {
  readonly closes?: boolean;
  readonly fill?: "fill" | "eofill";
  readonly strokes?: boolean;
}

/**
 * `n` needs its empty entry to be found here: it paints nothing, but it ends the path and puts a
 * waiting clip into force.
 */
const PAINTINGS: Readonly<Record<string, Painting>> = {
  n: {},
  S: { strokes: true },
  s: { closes: true, strokes: true },
  f: { fill: "fill" },
  F: { fill: "fill" },
  "f*": { fill: "eofill" },
  B: { fill: "fill", strokes: true },
  "B*": { fill: "eofill", strokes: true },
  b: { closes: true, fill: "fill", strokes: true },
  "b*": { closes: true, fill: "eofill", strokes: true },
};

/**
 * Lower case alone: `#writeColour` looks here with the operator in small letters and takes from
 * its case whether it strokes.
 */
const DEVICE_COLOURS: Readonly<Record<string, readonly [ColourFamily, count: number]>> = {
  g: ["gray", 1],
  rg: ["rgb", 3],
  k: ["cmyk", 4],
};

/** They say something of the content, or of how exactly it is drawn. */
const WITHOUT_EFFECT: ReadonlySet<string> = new Set(["i", "ri", "BMC", "EMC", "MP", "BX", "EX"]);

/** Writes content as PostScript that draws the same. Refuses, with a reason, what can't be drawn alike. */
export class ContentWriter {
  /**
   * This class puts a new object in its place for each change, so a saved state needs no copy.
   */
  #state = FIRST_STATE;
  readonly #saved: DrawingState[] = [];
  /** What the next painting cuts everything after it to. */
  #clip: "clip" | "eoclip" | null = null;
  /**
   * Counted across the page and its forms, however often one is drawn.
   */
  #operators = 0;
  /**
   * The forms being drawn at the moment, the outermost first.
   */
  readonly #forms: PDFStream[] = [];
  readonly #glyphs: GlyphDrawing;

  constructor(private readonly program: PageProgram) {
    this.#glyphs = new GlyphDrawing(program);
  }

  write(operations: readonly ContentOp[], resources: VectorResources): void {
    // Content may take back only what it saved itself. A surplus Q in a form would otherwise undo
    // the state of the page around it.
    const outside = this.#saved.length;
    for (const operation of operations) {
      if (++this.#operators > VECTOR_LIMITS.operators) refuseVector("too many operators");
      if (operation.op === "Q") {
        if (this.#saved.length > outside) this.#restore();
      } else this.#write(operation, resources);
    }
    // States that the content left open are closed here, so that the restore of a surrounding form
    // meets its own gsave.
    while (this.#saved.length > outside) this.#restore();
  }

  #write(operation: ContentOp, resources: VectorResources): void {
    const { op } = operation;
    if (op in {}) refuseVector(`operator ${op}`); // every table has an entry of such a name
    // The first group that knows the operator ends the search. A group must return false before it
    // writes or changes anything for an operator that isn't its own.
    const isWritten =
      WITHOUT_EFFECT.has(op) ||
      this.#writePath(operation) ||
      this.#writeText(operation, resources) ||
      this.#writeColour(operation, resources) ||
      this.#writeState(operation, resources) ||
      this.#writeObject(operation, resources);
    if (!isWritten) refuseVector(`operator ${op}`);
  }

  /**
   * Clipping leaves the path in place in PostScript, so newpath has to follow, or the next
   * painting would take these corners in.
   */
  clipTo({ x1, y1, x2, y2 }: Rect): void {
    const corners = [
      `${psNumbers([x1, y1])} moveto`,
      ...[
        [x2, y1],
        [x2, y2],
        [x1, y2],
      ].map((at) => `${psNumbers(at)} lineto`),
    ];
    this.program.write(`${corners.join(" ")} closepath clip newpath`);
  }

  #save(): void {
    if (this.#saved.length >= MAX_SAVED_STATES) refuseVector("graphics states nested too deeply");
    this.#saved.push(this.#state);
    this.program.write("gsave");
  }

  /**
   * Callers make sure that there is a saved state. It also holds the colour last written, which is
   * the one that grestore brings back.
   */
  #restore(): void {
    this.#state = this.#saved.pop()!;
    this.program.write("grestore");
  }

  #writePath(operation: ContentOp): boolean {
    const { op } = operation;
    const { program } = this;
    const segment = SEGMENTS[op];
    if (segment) {
      const [count, write] = segment;
      // Read before the check for a point, so broken operands are refused even where the segment
      // would be dropped.
      const values = numbersOf(operation, count);
      // With no current point these commands are errors that stop a printer, so the segment is
      // left out.
      if (this.#state.hasPoint) program.write(write(values));
    } else if (op === "m") {
      program.write(`${psNumbers(numbersOf(operation, 2))} moveto`);
      this.#change({ hasPoint: true });
    } else if (op === "re") {
      const [x, y, width, height] = numbersOf(operation, 4);
      // PostScript gets three sides and closes the fourth: `0 0 10 5 re` becomes `0 0 moveto 10 0
      // rlineto 0 5 rlineto -10 0 rlineto closepath`.
      const [right, up, left] = [width, height, -width].map(psNumber);
      program.write(`${psNumbers([x, y])} moveto ${right} 0 rlineto 0 ${up} rlineto ${left} 0 rlineto closepath`);
      this.#change({ hasPoint: true });
    } else if (op === "h") {
      // Needs no check for a point, since closepath does nothing to an empty path.
      program.write("closepath");
    } else if (op === "W" || op === "W*") {
      // Just noted here: the clip takes effect after the next painting, which still shows whole.
      this.#clip = op === "W" ? "clip" : "eoclip";
    } else if (PAINTINGS[op]) {
      this.#paint(PAINTINGS[op]);
    } else return false;
    return true;
  }

  #paint({ closes, fill, strokes }: Painting): void {
    const clip = this.#clip;
    // Taken back before the check for a point, so a clip that was asked for with no path doesn't
    // wait for a later one.
    this.#clip = null;
    if (!this.#state.hasPoint) return;
    const { colour } = this.#state;
    const steps: string[] = closes ? ["closepath"] : [];
    // Filling uses up the path, so gsave keeps it for the stroke. For `B` the line runs: fill
    // colour, gsave fill grestore, stroke colour, stroke. The colour stands outside the gsave and
    // so remains set.
    if (fill) steps.push(...this.#colourChange("fill"), strokes ? `gsave ${fill} grestore` : fill);
    if (strokes) steps.push(...this.#colourChange("stroke"), "stroke");
    const painted = steps.join(" ");
    // Painting before a clip is wrapped in gsave and grestore for the same reason: the path must
    // be left over for the clip.
    if (!fill && !strokes) this.program.write(clip ? `${clip} newpath` : "newpath");
    else this.program.write(clip ? `gsave ${painted} grestore ${clip} newpath` : painted);
    // Where a clip follows, grestore has taken back the colours set for the painting, so the
    // remembered one returns to what it was before. Without a clip the new one stays.
    this.#change({ hasPoint: false, ...(clip && { colour }) });
  }

  /** The command for a colour that isn't set already. */
  #colourChange(use: "fill" | "stroke"): string[] {
    // Compared as text with the command last written. The state changes at once, so the caller has
    // to write what it gets back.
    const colour = colourCommand(this.#state[use]);
    if (colour === this.#state.colour) return [];
    this.#change({ colour });
    return [colour];
  }

  #writeColour(operation: ContentOp, resources: VectorResources): boolean {
    const { op, args } = operation;
    // Capitals stroke and small letters fill, for all the colour operators.
    const use = op === op.toUpperCase() ? "stroke" : "fill";
    const name = op.toLowerCase();
    const device = DEVICE_COLOURS[name];
    if (device) {
      const [family, count] = device;
      this.#change({ [use]: { family, components: numbersOf(operation, count) } });
    } else if (op === "cs" || op === "CS") {
      const space = args.at(-1);
      // A newly chosen space starts with its black, whatever colour was set before.
      this.#change({ [use]: blackOf(resources.colourFamily(isNameOperand(space) ? space.name : "?")) });
    } else if (["sc", "scn", "SC", "SCN"].includes(op)) {
      // A pattern is given by name, so an operand that isn't a number gives it away.
      if (args.some((value) => typeof value !== "number")) refuseVector("a pattern colour");
      const { family } = this.#state[use];
      // Black is used for its length here: it has as many components as the family takes.
      const components = numbersOf(operation, blackOf(family).components.length);
      this.#change({ [use]: { family, components } });
    } else return false;
    return true;
  }

  /**
   * Values are brought into the range that PostScript takes: a negative line width loses its sign,
   * and `0 M` becomes `1 setmiterlimit`. Commands that would otherwise stop the printer go on that
   * way.
   */
  #writeState(operation: ContentOp, resources: VectorResources): boolean {
    const { program } = this;
    const { op, args } = operation;
    // A function, since operators such as `q` have no number and would be refused if it were read
    // at once.
    const number = () => numbersOf(operation, 1)[0];
    if (op === "q") this.#save();
    else if (op === "cm") this.#concat(matrixOf(operation));
    else if (op === "w") program.write(`${psNumber(Math.abs(number()))} setlinewidth`);
    else if (op === "M") program.write(`${psNumber(Math.max(1, number()))} setmiterlimit`);
    else if (op === "J" || op === "j") {
      // There are just the styles 0, 1 and 2: 5 becomes 2, and -1 becomes 0.
      const style = Math.min(2, Math.max(0, Math.trunc(number())));
      program.write(`${style} ${op === "J" ? "setlinecap" : "setlinejoin"}`);
    } else if (op === "d") program.write(dashes(args));
    else if (op === "gs") {
      const name = args.at(-1);
      // A plain state has nothing to write, so it passes without a trace.
      if (!isNameOperand(name) || !resources.isPlainState(name.name)) {
        refuseVector("a graphics state with transparency or a mask");
      }
    } else return false;
    return true;
  }

  #concat(matrix: Matrix): void {
    if (isFlatMatrix(matrix)) refuseVector("a matrix that leaves no area");
    this.program.write(`${psMatrix(matrix)} concat`);
  }

  #writeObject({ op, args, data }: ContentOp, resources: VectorResources): boolean {
    // Marks change nothing that is drawn, except where they belong to a layer that may be hidden.
    if (op === "BDC" || op === "DP") {
      const [tag] = args;
      if (isNameOperand(tag) && tag.name === "OC") refuseVector("layer (optional content) marked content");
    } else if (op === "Do") {
      const name = args.at(-1);
      const object = resources.xobject(isNameOperand(name) ? name.name : "");
      if (object.kind === "form") this.#writeForm(object.stream, resources);
      else this.#writeImage(object.image);
    } else if (op === "BI") {
      const entries = args.at(-1);
      if (!isDictOperand(entries) || !data) refuseVector("an inline image that cannot be read");
      this.#writeImage(resources.inlineImage(entries, data));
    } else if (op === "sh") refuseVector("a shading");
    else return false;
    return true;
  }

  #writeImage(image: Parameters<typeof writeImage>[1]): void {
    // A mask is painted in the current colour, which may not have been written yet. Set before
    // `writeImage` saves the state, it remains for what follows.
    if (image.isMask) for (const colour of this.#colourChange("fill")) this.program.write(colour);
    writeImage(this.program, image);
  }

  #writeForm(form: PDFStream, resources: VectorResources): void {
    if (this.#forms.length >= VECTOR_LIMITS.depth) refuseVector("forms nested too deeply");
    // A form that draws itself, even by way of others, would never end. The list holds open forms
    // alone, so the same form may be drawn twice in a row.
    if (this.#forms.includes(form)) refuseVector("an unknown XObject");
    const bytes = readStreamBytes(form);
    if (!bytes) refuseVector("a content stream that cannot be read");
    this.#forms.push(form);
    this.#save();
    // The box is in the form's own units, so the matrix has to be in force before the clip.
    this.#concat(matrixEntry(form.dict));
    const box = boxEntry(form.dict, "BBox");
    if (box) this.clipTo(box);
    // A path begun outside doesn't go on within the form. The restore below brings back both the
    // path and the note that it has a point.
    this.#change({ hasPoint: false });
    this.write(parseContentStream(bytes), resources.child(form));
    this.#restore();
    this.#forms.pop();
  }

  #writeText(operation: ContentOp, resources: VectorResources): boolean {
    const { op, args } = operation;
    const { text } = this.#state;
    const number = () => numbersOf(operation, 1)[0];
    switch (op) {
      case "BT":
        this.#glyphs.begin();
        return true;
      case "ET":
        this.#glyphs.end();
        return true;
      case "Tf": {
        const name = args.at(-2);
        if (!isNameOperand(name)) refuseVector("a font with no name");
        this.#changeText({ font: resources.font(name.name), size: number() });
        return true;
      }
      case "Tc":
        this.#changeText({ characterSpacing: number() });
        return true;
      case "Tw":
        this.#changeText({ wordSpacing: number() });
        return true;
      case "Tz":
        // The operand is in percent: 50 is kept as 0.5.
        this.#changeText({ horizontalScale: number() / 100 });
        return true;
      case "TL":
        this.#changeText({ leading: number() });
        return true;
      case "Ts":
        this.#changeText({ rise: number() });
        return true;
      case "Tr": {
        const mode = Math.trunc(number());
        // Negated so that NaN is refused too.
        if (!(mode >= 0 && mode < TEXT_MODES)) refuseVector("a text render mode that does not exist");
        this.#changeText({ mode });
        return true;
      }
      case "Td":
      case "TD": {
        const [x, y] = numbersOf(operation, 2);
        // The leading is the way down: `0 -12 TD` sets it to 12, and each later `T*` goes 12
        // lower.
        if (op === "TD") this.#changeText({ leading: -y });
        this.#glyphs.moveLine(x, y);
        return true;
      }
      case "Tm":
        this.#glyphs.place(matrixOf(operation));
        return true;
      case "T*":
        this.#nextLine();
        return true;
      case "Tj":
        this.#show(args.at(-1));
        return true;
      case '"': {
        // The text stands last and is taken off, so the two numbers before it can be read. In `2 1
        // (x) "` words get 2 and characters 1, both set before the line is moved and shown.
        const [wordSpacing, characterSpacing] = numbersOf({ op, args: args.slice(0, -1) }, 2);
        this.#changeText({ wordSpacing, characterSpacing });
        this.#nextLine();
        this.#show(args.at(-1));
        return true;
      }
      case "'":
        this.#nextLine();
        this.#show(args.at(-1));
        return true;
      case "TJ": {
        const items = args.at(-1);
        if (!isArrayOperand(items) || items.length > MAX_TEXT_ITEMS) refuseVector("a text array that cannot be read");
        for (const item of items) {
          // A number moves the next glyphs back against the direction of the text, so a negative
          // one leaves a gap.
          if (typeof item === "number") this.#glyphs.moveBack(item, text);
          else this.#show(item);
        }
        return true;
      }
      default:
        return false;
    }
  }

  #nextLine(): void {
    this.#glyphs.moveLine(0, -this.#state.text.leading);
  }

  #show(shown: Operand | undefined): void {
    if (!isStringOperand(shown)) refuseVector("text that cannot be read");
    // The state that comes back must replace the one handed over, or what changed while drawing
    // would be forgotten.
    this.#state = this.#glyphs.show(shown.bytes, this.#state);
  }

  #change(changed: Partial<DrawingState>): void {
    this.#state = { ...this.#state, ...changed };
  }

  /**
   * The text settings are an object within the state, so they are merged by themselves; `#change`
   * alone would drop those not named.
   */
  #changeText(changed: Partial<VectorTextState>): void {
    this.#change({ text: { ...this.#state.text, ...changed } });
  }
}

/** The last operands: what stands before them belongs to nothing. */
function numbersOf({ op, args }: ContentOp, count: number): number[] {
  if (args.length < count) refuseVector(`operator ${op} with too few operands`);
  const numbers = args.slice(args.length - count);
  if (!numbers.every((value) => typeof value === "number")) refuseVector(`operator ${op} with a non-number`);
  return numbers as number[];
}

function matrixOf(operation: ContentOp): Matrix {
  const [a, b, c, d, e, f] = numbersOf(operation, 6);
  return [a, b, c, d, e, f];
}

function dashes(args: readonly Operand[]): string {
  // With fewer than two operands one of these is undefined and fails the check below.
  const [lengths, phase] = args.slice(-2);
  const isPattern =
    isArrayOperand(lengths) &&
    lengths.length <= MAX_DASHES &&
    lengths.every((length) => typeof length === "number" && length >= 0) &&
    typeof phase === "number";
  if (!isPattern) refuseVector("a dash pattern");
  // Printers stop at a pattern of nothing but zeros, which stands for a whole line.
  const isWhole = lengths.every((length) => length === 0);
  // `[0 0] 0 d` becomes `[] 0 setdash`, as does an empty pattern, whose phase no longer matters.
  // `[3 0] 1 d` has a length above zero and is written as it is.
  return isWhole ? "[] 0 setdash" : `[${psNumbers(lengths as readonly number[])}] ${psNumber(phase)} setdash`;
}
