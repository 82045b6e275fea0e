import type { PdfDict, PdfValue } from "../../objects/syntax/pdfValue";
import { drawBytes, type RandomSource } from "../standard-handler/randomSource";
import { type DecryptorParts, StandardDecryptor } from "../standard-handler/standardDecryptor";
import { mapStrings } from "./walkValues";

/** Every object number that a lock gives out lies below it. */
const OBJECT_NUMBER_END = 8_388_607;
const MAX_JUMP = 262_144;
const MIN_JUMP_ROOM = 4096;
const MAX_DRAWS = 64;

/** The bits of P. */
const PERMISSION_BITS = {
  print: 4,
  modify: 8,
  copy: 16,
  annotate: 32,
  "fill-forms": 256,
  accessibility: 512,
  assemble: 1024,
  "print-high": 2048,
} as const;

export type Permission = keyof typeof PERMISSION_BITS;

/** Revision 2 has four bits only; each of the later rights goes with one of them. */
const REVISION_2_BITS = {
  ...PERMISSION_BITS,
  "fill-forms": PERMISSION_BITS.annotate,
  accessibility: PERMISSION_BITS.copy,
  assemble: PERMISSION_BITS.modify,
  "print-high": PERMISSION_BITS.print,
};

/** From revision 3 on, a wider right brings the narrower one along. */
const REVISION_3_BITS = {
  ...PERMISSION_BITS,
  "fill-forms": PERMISSION_BITS["fill-forms"] | PERMISSION_BITS.annotate,
  assemble: PERMISSION_BITS.assemble | PERMISSION_BITS.modify,
};

export interface DocumentSecurityParts {
  readonly handler: StandardDecryptor;
  /** As stored; its strings are never encrypted. */
  readonly encrypt: PdfDict;
  readonly id: PdfValue[] | null;
  readonly encryptMetadata: boolean;
  /** The PDF version that an encrypted copy begins with. */
  readonly header: string;
}

/** Which object numbers a lock gave out. */
export interface GivenNumbers {
  readonly next: number;
  readonly jumped: boolean;
}

/** A lock as plain data that another thread can take. */
export interface SentSecurity extends Omit<DocumentSecurityParts, "handler">, GivenNumbers {
  readonly handler: DecryptorParts;
}

/** The lock of an unlocked file: all that is needed to save it encrypted again under its own protection. */
export class DocumentSecurity {
  readonly parts: DocumentSecurityParts;
  #next: number;
  #jumped = false;

  constructor(
    handler: StandardDecryptor,
    encrypt: PdfDict,
    id: PdfValue[] | null,
    encryptMetadata: boolean,
    header: string,
    next = 1,
  ) {
    this.parts = { handler, encrypt, id, encryptMetadata, header };
    this.#next = Math.max(1, next);
  }

  static received({ handler, encrypt, id, encryptMetadata, header, ...numbers }: SentSecurity): DocumentSecurity {
    const lock = new DocumentSecurity(StandardDecryptor.fromParts(handler), encrypt, id, encryptMetadata, header);
    lock.continueAfter(numbers);
    return lock;
  }

  get numbers(): GivenNumbers {
    return { next: this.#next, jumped: this.#jumped };
  }

  /** Takes over what this lock gave out in another thread. */
  continueAfter({ next, jumped }: GivenNumbers): void {
    this.#next = Math.max(this.#next, next);
    this.#jumped ||= jumped;
  }

  toSend(): SentSecurity {
    const { handler, encrypt, id } = this.parts;
    // Strings may be views of the whole file, which would go along.
    const own = <Value extends PdfValue>(value: Value) => mapStrings(value, (bytes) => bytes.slice()) as Value;
    return { ...this.parts, encrypt: own(encrypt), id: id && own(id), handler: handler.toParts(), ...this.numbers };
  }

  get role(): "user" | "owner" {
    return this.parts.handler.role;
  }

  get permissions(): number {
    return this.parts.handler.permissions;
  }

  get revision(): number {
    return this.parts.handler.revision;
  }

  allows(permission: Permission): boolean {
    if (this.role === "owner") return true;
    const bits = this.revision <= 2 ? REVISION_2_BITS : REVISION_3_BITS;
    return (this.permissions & bits[permission]) !== 0;
  }

  /** False once the object numbers that are left may be needed for the file itself. */
  get mayLockCopies(): boolean {
    return this.#next < OBJECT_NUMBER_END / 2;
  }

  /**
   * The first of `count` object numbers that this lock never gave out before, none below `floor`. With RC4 a number used
   * twice gives two contents the same key stream, so callers then pass a random source: the first call jumps ahead by
   * an unpredictable distance, past numbers that other saves of the same file may have taken.
   */
  reserveNumbers(count: number, floor: number, random: RandomSource | null): number {
    let start = Math.max(this.#next, floor);
    if (start + count > OBJECT_NUMBER_END) throw tooManyObjects();
    if (random && !this.#jumped) {
      const room = Math.min(MAX_JUMP, Math.floor((OBJECT_NUMBER_END - count - start + 1) / 32));
      if (room < MIN_JUMP_ROOM) throw tooManyObjects();
      start += randomBelow(room, random);
      this.#jumped = true;
    }
    this.#next = start + count;
    return start;
  }
}

function tooManyObjects(): Error {
  return new Error("the file has too many objects to save encrypted again");
}

/** Draws above the last whole multiple of `limit` are thrown away, so that every result is equally likely. */
function randomBelow(limit: number, random: RandomSource): number {
  const usable = 2 ** 24 - (2 ** 24 % limit);
  for (let draw = 0; draw < MAX_DRAWS; draw++) {
    const [high, middle, low] = drawBytes(random, 3) as unknown as [number, number, number];
    const value = (high << 16) | (middle << 8) | low;
    if (value < usable) return value % limit;
  }
  throw new Error("the random source gave no usable number");
}
