const MOVE = 0;
const LINE = 1;
const CURVE = 2;
const QUADRATIC = 3;
const CLOSE = 4;
const RECTANGLE = 5;

/** Taken before anything replaces it. */
const NativePath = globalThis.Path2D;

/** In numbers. */
const BLOCK_LENGTH = 65_536;

/** Where paths keep their numbers, one after the other: a list of its own would take several times as much for each. */
let block = new Float32Array(BLOCK_LENGTH);
let blockEnd = 0;

/**
 * A stand-in for the browser's path class that keeps a path as a flat list of numbers (a command, then its
 * coordinates), since a heavy page makes hundreds of thousands of paths that are drawn again and again. A path that
 * uses what the list can't hold becomes a native one, and stays one.
 */
export class LightPath implements Path2D {
  #block = block;
  #start = 0;
  #end = 0;
  #native: Path2D | null = null;

  constructor(source?: string | Path2D) {
    if (source === undefined) return;
    if (!(source instanceof LightPath)) this.#native = new NativePath(source);
    else if (source.#native) this.#native = new NativePath(source.#native);
    else this.#append(source.#commands);
  }

  moveTo(x: number, y: number): void {
    if (this.#native) this.#native.moveTo(x, y);
    else this.#add(MOVE, x, y);
  }

  lineTo(x: number, y: number): void {
    if (this.#native) this.#native.lineTo(x, y);
    else this.#add(LINE, x, y);
  }

  bezierCurveTo(x1: number, y1: number, x2: number, y2: number, x: number, y: number): void {
    if (this.#native) this.#native.bezierCurveTo(x1, y1, x2, y2, x, y);
    else this.#add(CURVE, x1, y1, x2, y2, x, y);
  }

  quadraticCurveTo(x1: number, y1: number, x: number, y: number): void {
    if (this.#native) this.#native.quadraticCurveTo(x1, y1, x, y);
    else this.#add(QUADRATIC, x1, y1, x, y);
  }

  closePath(): void {
    if (this.#native) this.#native.closePath();
    else this.#add(CLOSE);
  }

  rect(x: number, y: number, width: number, height: number): void {
    if (this.#native) this.#native.rect(x, y, width, height);
    else this.#add(RECTANGLE, x, y, width, height);
  }

  arc(...args: Parameters<Path2D["arc"]>): void {
    this.#toNative().arc(...args);
  }

  arcTo(...args: Parameters<Path2D["arcTo"]>): void {
    this.#toNative().arcTo(...args);
  }

  ellipse(...args: Parameters<Path2D["ellipse"]>): void {
    this.#toNative().ellipse(...args);
  }

  roundRect(...args: Parameters<Path2D["roundRect"]>): void {
    this.#toNative().roundRect(...args);
  }

  addPath(path: Path2D, matrix?: DOMMatrix2DInit): void {
    if (this.#native || !(path instanceof LightPath) || path.#native) {
      this.#toNative().addPath(path instanceof LightPath ? path.#toNative() : path, matrix);
      return;
    }
    const added = path.#commands;
    if (matrix) replay(added, transformedSink(this, matrix));
    else this.#append(added);
  }

  /** The path to hand to a native call; null when it is now the current path of the context instead. */
  drawnOn(context: OffscreenCanvasRenderingContext2D): Path2D | null {
    if (this.#native) return this.#native;
    context.beginPath();
    replay(this.#commands, context);
    return null;
  }

  #toNative(): Path2D {
    if (!this.#native) {
      this.#native = new NativePath();
      replay(this.#commands, this.#native);
    }
    return this.#native;
  }

  get #commands(): Float32Array {
    return this.#block.subarray(this.#start, this.#end);
  }

  #add(command: number, ...coordinates: number[]): void {
    this.#makeRoom(1 + coordinates.length);
    block[blockEnd++] = command;
    for (const coordinate of coordinates) block[blockEnd++] = coordinate;
    this.#end = blockEnd;
  }

  #append(commands: Float32Array): void {
    this.#makeRoom(commands.length);
    block.set(commands, blockEnd);
    blockEnd += commands.length;
    this.#end = blockEnd;
  }

  /** Brings the path to the end of the last block, if another one was begun since or the block is full. */
  #makeRoom(length: number): void {
    const isLast = this.#block === block && this.#end === blockEnd;
    if (isLast && blockEnd + length <= block.length) return;
    const commands = this.#commands;
    if (blockEnd + commands.length + length > block.length) {
      block = new Float32Array(Math.max(BLOCK_LENGTH, 2 * (commands.length + length)));
      blockEnd = 0;
    }
    block.set(commands, blockEnd);
    this.#block = block;
    this.#start = blockEnd;
    blockEnd += commands.length;
    this.#end = blockEnd;
  }
}

type PathSink = Pick<CanvasPath, "moveTo" | "lineTo" | "bezierCurveTo" | "quadraticCurveTo" | "closePath" | "rect">;

function replay(commands: Float32Array, to: PathSink): void {
  for (let i = 0; i < commands.length; ) {
    switch (commands[i++]) {
      case MOVE:
        to.moveTo(commands[i++], commands[i++]);
        break;
      case LINE:
        to.lineTo(commands[i++], commands[i++]);
        break;
      case CURVE:
        to.bezierCurveTo(commands[i++], commands[i++], commands[i++], commands[i++], commands[i++], commands[i++]);
        break;
      case QUADRATIC:
        to.quadraticCurveTo(commands[i++], commands[i++], commands[i++], commands[i++]);
        break;
      case CLOSE:
        to.closePath();
        break;
      case RECTANGLE:
        to.rect(commands[i++], commands[i++], commands[i++], commands[i++]);
        break;
      default:
        return;
    }
  }
}

/** Passes commands on through a matrix; a rectangle becomes its four corners. */
function transformedSink(to: PathSink, { a = 1, b = 0, c = 0, d = 1, e = 0, f = 0 }: DOMMatrix2DInit): PathSink {
  const atX = (x: number, y: number) => a * x + c * y + e;
  const atY = (x: number, y: number) => b * x + d * y + f;
  return {
    moveTo: (x, y) => to.moveTo(atX(x, y), atY(x, y)),
    lineTo: (x, y) => to.lineTo(atX(x, y), atY(x, y)),
    bezierCurveTo: (x1, y1, x2, y2, x, y) =>
      to.bezierCurveTo(atX(x1, y1), atY(x1, y1), atX(x2, y2), atY(x2, y2), atX(x, y), atY(x, y)),
    quadraticCurveTo: (x1, y1, x, y) => to.quadraticCurveTo(atX(x1, y1), atY(x1, y1), atX(x, y), atY(x, y)),
    closePath: () => to.closePath(),
    rect(x, y, width, height) {
      this.moveTo(x, y);
      this.lineTo(x + width, y);
      this.lineTo(x + width, y + height);
      this.lineTo(x, y + height);
      to.closePath();
    },
  };
}
