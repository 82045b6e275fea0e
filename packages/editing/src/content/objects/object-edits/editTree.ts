/** The objects of one stream that an edit is for, and those of the forms that it draws. */
export class EditTree {
  readonly paths = new Set<number>();
  readonly images = new Set<number>();
  readonly forms = new Set<number>();
  readonly texts = new Set<number>();
  readonly inForms = new Map<number, EditTree>();

  /** All numbers but the last lead through forms. */
  add(kind: "paths" | "images" | "forms" | "texts", [index, ...inner]: readonly number[]): void {
    if (inner.length === 0) {
      this[kind].add(index);
      return;
    }
    const tree = this.inForms.get(index) ?? new EditTree();
    this.inForms.set(index, tree);
    tree.add(kind, inner);
  }
}

export interface EditTrees {
  readonly page: EditTree | null;
  /** By the place among the page's annotations, and among its patterns. */
  readonly annotations: ReadonlyMap<number, EditTree>;
  readonly patterns: ReadonlyMap<number, EditTree>;
}

const KINDS = { f: "forms", q: "images", x: "texts", p: "paths" } as const;
/** A text of the page itself has another kind of id. */
const ID = /^(?:(?<kind>[fqp])|(?<text>x)(?=\d+\.)|p(?<place>[at])(?<holder>\d+)\.)(?<steps>\d+(?:\.\d+){0,8})$/;

export function editTreesOf(ids: readonly string[]): EditTrees {
  const page = new EditTree();
  const others = { a: new Map<number, EditTree>(), t: new Map<number, EditTree>() };
  let isPageEdited = false;
  for (const id of ids) {
    const parts = ID.exec(id)?.groups;
    if (!parts) throw new Error(`not a path id: ${id}`);
    const steps = parts.steps.split(".").map(Number);
    if (parts.place) {
      const trees = others[parts.place as "a" | "t"];
      const tree = trees.get(Number(parts.holder)) ?? new EditTree();
      trees.set(Number(parts.holder), tree);
      tree.add("paths", steps);
    } else {
      isPageEdited = true;
      page.add(KINDS[(parts.kind ?? parts.text) as keyof typeof KINDS], steps);
    }
  }
  return { page: isPageEdited ? page : null, annotations: others.a, patterns: others.t };
}
