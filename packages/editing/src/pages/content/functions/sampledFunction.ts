import { clamp } from "@quorvel/core/geometry/numbers";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { resolvedNumbers } from "../../frame/resolvedValues";

type Evaluate = (values: readonly number[]) => readonly number[];

/** How finely a function is sampled along each of its inputs, by their number. */
const STEPS = [0, 256, 65, 33, 17];

/** How far a function may be from what stands between its samples. */
const TOLERANCE = 0.1;

/** A range is two numbers, one behind the other for each input. */
export const UNIT: readonly number[] = [0, 1];

/** A function of a file that gives what another one does. Its outputs are 0 to 1. */
export function sampledFunction({ context }: PDFDocument, domain: readonly number[], evaluate: Evaluate): PDFRef {
  const inputs = domain.length / 2;
  const steps = STEPS[inputs];
  const samples: number[] = [];
  for (const place of gridPlaces(inputs, steps)) {
    for (const value of evaluate(placeIn(domain, place, steps))) {
      samples.push(Math.round(clamp(value, 0, 1) * 255));
    }
  }
  const outputs = samples.length / steps ** inputs;
  const stream = context.flateStream(Uint8Array.from(samples), {
    FunctionType: 0,
    Domain: [...domain],
    Range: Array.from({ length: outputs }, () => UNIT).flat(),
    BitsPerSample: 8,
    Size: new Array(inputs).fill(steps),
  });
  return context.register(stream);
}

/** Whether samples tell enough of a function: one that jumps or swings between them would look different. */
export function canBeSampled(domain: readonly number[], evaluate: Evaluate): boolean {
  const inputs = domain.length / 2;
  const steps = STEPS[inputs];
  if (!steps) return false;
  if (inputs === 1) return true; // as fine as colours are
  for (const place of gridPlaces(inputs, steps - 1)) {
    const [from, between, to] = [0, 0.5, 1].map((part) => {
      const values = place.map((step) => step + part);
      return evaluate(placeIn(domain, values, steps));
    });
    if (between.some((value, index) => Math.abs(value - (from[index] + to[index]) / 2) > TOLERANCE)) return false;
  }
  return true;
}

/** The first input changes fastest. */
function* gridPlaces(inputs: number, steps: number): Generator<number[]> {
  for (let index = 0; index < steps ** inputs; index++) {
    yield Array.from({ length: inputs }, (_, input) => Math.floor(index / steps ** input) % steps);
  }
}

function placeIn(domain: readonly number[], place: readonly number[], steps: number): number[] {
  return place.map((step, input) => {
    const [low, high] = [domain[2 * input], domain[2 * input + 1]];
    return low + (step / (steps - 1)) * (high - low);
  });
}

/** The range of each input of a function that is stored in a file; empty for what is no function. */
export function domainOf(document: PDFDocument, stored: PDFObject | undefined): readonly number[] {
  const object = document.context.lookup(stored);
  const dict = object instanceof PDFStream ? object.dict : object;
  return dict instanceof PDFDict ? resolvedNumbers(document, dict.get(PDFName.of("Domain"))) : [];
}
