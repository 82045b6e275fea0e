/** In everybody's file. */
export type PageOrder = readonly string[];

/** The names of a file's pages by the drawing's own ids, in the file's order. */
type NamedPages = ReadonlyMap<string, string>;

/** More than the drawings have that people share; a longer list isn't written. */
const MOST_PAGES = 5000;
const NAME = /^[a-z0-9]+(?:-\d+)?$/;

/**
 * The pages of a drawing as the folder counts them. That order never changes, whoever reorders them in the drawing's file:
 * the markups and scales that people share would reach other sheets. New pages come last.
 */
export class CommonPages {
  /** The drawing's own ids, with a stand-in for each page that it lacks. */
  readonly ids: readonly string[];

  private constructor(
    readonly names: PageOrder,
    private readonly found: readonly (string | undefined)[],
  ) {
    this.ids = names.map((_, place) => found[place] ?? `missing-${place}`);
  }

  /** For a drawing just opened. `told` is what the folder has, if anything. */
  static of(pages: NamedPages, told: PageOrder): CommonPages {
    const there = new Set(pages.values());
    const found: (string | undefined)[] = [];
    let before = -1;
    for (const [id, name] of pages) {
      let place = told.indexOf(name);
      const next = told[before + 1];
      // Another one in the place of a page that is gone: its content was changed since.
      if (place < 0 && next !== undefined && !there.has(next)) place = before + 1;
      if (place >= 0) found[place] = id;
      before = place < 0 ? told.length : place;
    }
    return new CommonPages(told, found).with(pages, []);
  }

  /** With the pages that the drawing's file has got since, which others may have counted already. */
  with(pages: NamedPages, others: readonly PageOrder[]): CommonPages {
    const names = [...longestFrom(this.names, others)];
    const found = [...this.found];
    const known = new Set(found);
    for (const [id, name] of pages) {
      if (known.has(id)) continue;
      const told = names.indexOf(name);
      const place = told >= 0 && found[told] === undefined ? told : names.length;
      if (place === names.length) names.push(freeName(name, names));
      found[place] = id;
    }
    return new CommonPages(names, found);
  }
}

/** The order that most people tell; where as many tell different ones, rather that of the drawing's file. */
export function orderTold(filed: PageOrder, own: PageOrder, others: readonly PageOrder[]): PageOrder {
  const told = others.filter(({ length }) => length > 0);
  if (own.length > 0) return longestFrom(own, told);
  const votes = new Map<string, number>();
  for (const order of told) votes.set(order.join(" "), (votes.get(order.join(" ")) ?? 0) + 1);
  const weight = (text: string) => (votes.get(text) ?? 0) + (text === filed.join(" ") ? 0.5 : 0);
  const [most] = [...votes.keys()].sort((a, b) => weight(b) - weight(a) || (a < b ? -1 : 1));
  return most === undefined ? filed : longestFrom(most.split(" "), told);
}

export function readPageOrder(text: string): PageOrder {
  const names = text === "" ? [] : text.split(" ");
  const isSound = names.length <= MOST_PAGES && new Set(names).size === names.length;
  return isSound && names.every(isPageName) ? names : [];
}

export function isPageName(text: string): boolean {
  return text.length <= 24 && NAME.test(text);
}

/** Of the orders that go on from this one, which is when pages were added, the longest. */
function longestFrom(order: PageOrder, others: readonly PageOrder[]): PageOrder {
  return others.reduce((longest, other) => {
    const goesOn = other.length > longest.length && longest.every((name, place) => name === other[place]);
    return goesOn ? other : longest;
  }, order);
}

function freeName(name: string, names: PageOrder): string {
  const [hash] = name.split("-");
  let free = name;
  for (let count = 2; names.includes(free); count++) free = `${hash}-${count}`;
  return free;
}
