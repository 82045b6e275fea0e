/** Where references lead that the library doesn't follow, how far they reach, and how they are found. */
import {
  PDFContext,
  PDFDict,
  PDFName,
  type PDFObject,
  PDFObjectParser,
  PDFPageLeaf,
  PDFPageTree,
  PDFRef,
} from "@cantoo/pdf-lib";
import { MAX_REFERRED_NUMBER } from "../objects/reader/highestReference";

/** An object can be a reference in its turn. */
const MAX_HOPS = 10;

interface Parser {
  readonly context: PDFContext;
  parseNumberOrRef(): PDFObject;
}

interface Context {
  readonly indirectObjects: ReadonlyMap<PDFRef, PDFObject>;
  lookup(...given: unknown[]): unknown;
}

const highest = new WeakMap<PDFContext, number>();

/** The highest object number that a document's file refers to, whether there is such an object or not. */
export function highestReference(context: PDFContext): number {
  return highest.get(context) ?? 0;
}

/** The library finds each reference by a text that it makes first: a list of thousands of annotations is read for that alone. */
function findByNumber(): void {
  const byText = PDFRef.of;
  const known = new Map<number, PDFRef>();
  PDFRef.of = (objectNumber, generationNumber = 0) => {
    if (generationNumber !== 0) return byText(objectNumber, generationNumber);
    let ref = known.get(objectNumber);
    if (!ref) {
      ref = byText(objectNumber);
      known.set(objectNumber, ref);
    }
    return ref;
  };
}

function noteReferences(): void {
  const { parseNumberOrRef } = PDFObjectParser.prototype as unknown as Parser;
  Object.assign(PDFObjectParser.prototype, {
    parseNumberOrRef(this: Parser): PDFObject {
      const value = parseNumberOrRef.call(this);
      if (value instanceof PDFRef) {
        const { objectNumber } = value;
        if (objectNumber < MAX_REFERRED_NUMBER && objectNumber > (highest.get(this.context) ?? 0)) {
          highest.set(this.context, objectNumber);
        }
      }
      return value;
    },
  });
}

function followReferences(): void {
  const { lookup } = PDFContext.prototype as unknown as Context;
  Object.assign(PDFContext.prototype, {
    lookup(this: Context, found: unknown, ...types: unknown[]): unknown {
      let target = found instanceof PDFRef ? this.indirectObjects.get(found) : found;
      for (let hops = 1; target instanceof PDFRef; hops++) {
        target = hops < MAX_HOPS ? this.indirectObjects.get(target) : undefined;
      }
      return types.length === 0 ? target : lookup.call(this, target, ...types);
    },
  });
}

/** The parent of a page may be anything, and the whole page tree a single page. */
function acceptLoosePages(): void {
  function ascend(this: PDFDict, visitor: (node: PDFDict) => void): void {
    const seen = new Set<unknown>();
    let node: unknown = this;
    while (node instanceof PDFDict && !seen.has(node)) {
      seen.add(node);
      visitor(node);
      node = node.lookup(PDFName.of("Parent"));
    }
  }
  Object.assign(PDFPageTree.prototype, { ascend });
  Object.assign(PDFPageLeaf.prototype, {
    ascend,
    traverse(this: PDFPageLeaf, visitor: (node: PDFPageLeaf, ref: PDFRef | undefined) => void): void {
      visitor(this, this.context.getObjectRef(this));
    },
  });
}

findByNumber();
noteReferences();
followReferences();
acceptLoosePages();
