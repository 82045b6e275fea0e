/*
 * Keeps folders and files as a flat map from id to node, in which a node points to its parent by
 * id. Lookups go by id, by parent or by path, and writing goes through add, which takes the next
 * number for both id and stamp. Nodes are neither changed nor removed once added, so an id stays
 * valid as long as its tree.
 */
import { freeFileName } from "../connectors/cloudEntries";

export interface TestNode {
  readonly id: string;
  readonly name: string;
  readonly kind: "folder" | "file";
  readonly parent: string | null;
  /** An ISO 8601 text. */
  readonly stamp: string;
  readonly bytes: Uint8Array;
}

const NOTHING: Uint8Array = new Uint8Array();

/** The folders and files that a test service has, until the page is closed. */
export class TestTree {
  readonly #nodes = new Map<string, TestNode>();
  #added = 0;

  constructor(readonly root: string) {
    const stamp = new Date(0).toISOString();
    this.#nodes.set(root, { id: root, name: "", kind: "folder", parent: null, stamp, bytes: NOTHING });
  }

  add(parent: string, name: string, kind: TestNode["kind"], bytes = NOTHING): TestNode {
    // Folders and files share one count, so a number is not used twice: a first folder is d1 and a
    // file after it f2. Days past the end of November roll over, so number 1 is stamped 2 November
    // and number 30 is stamped 1 December.
    const number = ++this.#added;
    const stamp = new Date(Date.UTC(2026, 10, 1 + number)).toISOString();
    const node = { id: `${kind === "folder" ? "d" : "f"}${number}`, name, kind, parent, stamp, bytes };
    this.#nodes.set(node.id, node);
    return node;
  }

  get(id: string): TestNode | undefined {
    return this.#nodes.get(id);
  }

  folder(id: string): TestNode | undefined {
    const node = this.get(id);
    return node?.kind === "folder" ? node : undefined;
  }

  file(id: string): TestNode | undefined {
    const node = this.get(id);
    return node?.kind === "file" ? node : undefined;
  }

  children(id: string): readonly TestNode[] {
    return [...this.#nodes.values()].filter(({ parent }) => parent === id);
  }

  /** "/" and the names from the top. */
  path(id: string): string {
    const node = this.get(id);
    if (!node || node.parent === null) return "/";
    const above = this.path(node.parent);
    // The root's own slash is left out here, or a folder at the top would become "//Drawings".
    return `${above === "/" ? "" : above}/${node.name}`;
  }

  /** The names may be written as they stand in addresses. */
  byPath(path: string): TestNode | undefined {
    // Splitting comes before decoding, so a slash written as %2F stays inside its name. Empty
    // parts are dropped, so a path without names gives the root.
    const names = path.split("/").filter(Boolean).map(decodeURIComponent);
    return names.reduce<TestNode | undefined>(
      (folder, name) => folder && this.children(folder.id).find((one) => one.name.toLowerCase() === name.toLowerCase()),
      this.get(this.root),
    );
  }

  freeName(parent: string, name: string): string {
    return freeFileName(
      name,
      this.children(parent).map((one) => one.name),
    );
  }

  /** What every test service has in its storage at first. */
  addSamples(parent: string, plan: Uint8Array): void {
    const drawings = this.add(parent, "Drawings", "folder");
    const mechanical = this.add(drawings.id, "Mechanical", "folder");
    this.add(mechanical.id, "M-101 Ground floor ventilation.pdf", "file", plan);
    this.add(mechanical.id, "M-102 First floor ventilation.pdf", "file", plan);
    this.add(drawings.id, "E-201 Controls schematic.pdf", "file", plan);
    this.add(parent, "Specification.docx", "file", Uint8Array.of(80, 75, 3, 4));
  }
}
