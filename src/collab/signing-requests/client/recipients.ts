import { parseCsvText } from "@app/measure/csvText";
import { normaliseEmail } from "../../namesAndJoinCodes";

/** A person in a list of those who are to sign. */
export interface ListedSigner {
  readonly name: string;
  readonly email: string;
  readonly role?: string;
  readonly order?: number;
  /** The drawing that they sign; without one they sign all. */
  readonly file?: string;
}

export interface RejectedRow extends ListedSigner {
  /** Counted from 1, with empty lines. */
  readonly line: number;
  readonly reason: string;
}

export interface RecipientList {
  /** How many rows had something in them. */
  readonly read: number;
  /** In the order in which they sign. */
  readonly rows: readonly ListedSigner[];
  /** Of each row: where it stands in the table. */
  readonly lines: readonly number[];
  readonly rejected: readonly RejectedRow[];
}

type Column = keyof ListedSigner;

const COLUMNS: readonly Column[] = ["name", "email", "role", "order", "file"];
const HEADINGS: ReadonlyMap<string, Column> = new Map(
  Object.entries<Column>({
    ...{ name: "name", "full name": "name", signer: "name" },
    ...{ email: "email", "e-mail": "email", "email address": "email", "e-mail address": "email" },
    role: "role",
    ...{ order: "order", "signing order": "order" },
    ...{ file: "file", "file name": "file", filename: "file", drawing: "file" },
  }),
);

export const MAX_NAME = 200;
export const MAX_ROLE = 64;

/** Reads a table of people. `known` are those who are in the list already. */
export function readRecipientList(csv: string, known: readonly ListedSigner[] = []): RecipientList {
  const records = parseCsvText(csv, { keepsBlankLines: true });
  const headings = (records.find(isFilled) ?? []).map((cell) => HEADINGS.get(cell.trim().toLowerCase()) ?? null);
  const hasHeadings = headings.some((heading) => heading !== null);
  const columns = hasHeadings ? headings : COLUMNS;
  const lines = records.map((cells, index) => ({ cells, line: index + 1 })).filter(({ cells }) => isFilled(cells));

  const accepted: { readonly row: ListedSigner; readonly line: number }[] = [];
  const rejected: RejectedRow[] = [];
  const listed = new Set(known.map(placeInList));
  const people = hasHeadings ? lines.slice(1) : lines;
  for (const { cells, line } of people) {
    const row = recipientOf(cells, columns);
    const reason = recipientProblem(row, listed);
    if (reason) rejected.push({ ...row, line, reason });
    else {
      accepted.push({ row, line });
      listed.add(placeInList(row));
    }
  }
  accepted.sort((a, b) => (a.row.order ?? Number.POSITIVE_INFINITY) - (b.row.order ?? Number.POSITIVE_INFINITY) || 0);
  return {
    read: people.length,
    rows: accepted.map(({ row }) => row),
    lines: accepted.map(({ line }) => line),
    rejected,
  };
}

const isFilled = (cells: readonly string[]) => cells.some((cell) => cell.trim() !== "");

function recipientOf(cells: readonly string[], columns: readonly (Column | null)[]): ListedSigner {
  const cell = (column: Column) => cells[columns.indexOf(column)]?.trim() ?? "";
  const [role, order, file] = [cell("role").slice(0, MAX_ROLE), cell("order"), cell("file")];
  return {
    name: cell("name").slice(0, MAX_NAME),
    email: cell("email"),
    ...(role && { role }),
    ...(/^\d{1,4}$/.test(order) && { order: Number(order) }),
    ...(file && { file }),
  };
}

/** Nobody is asked to sign the same drawing twice. */
export function placeInList({ email, file }: ListedSigner): string {
  return `${normaliseEmail(email)} ${comparable(file)}`;
}

/** Why somebody can't be asked beside those who are listed, by their places; null when they can. */
export function recipientProblem(person: ListedSigner, listed: ReadonlySet<string> = new Set()): string | null {
  const address = normaliseEmail(person.email);
  if (address === "") return "No e-mail";
  if (address.length > MAX_NAME || !/^[^\s,;@]+@[^\s,;@]+\.[^\s,;@]+$/.test(address)) return "Not an e-mail address";
  if (person.name.trim() === "") return "No name";
  return listed.has(placeInList(person)) ? "Already listed" : null;
}

const comparable = (file = "") =>
  file
    .trim()
    .toLowerCase()
    .replace(/\.pdf$/, "");

/** Those who sign a drawing, request by request: all in one, or each with a copy of their own. */
export function signersOf<Person extends ListedSigner>(
  drawing: string,
  people: readonly Person[],
  isOneEach: boolean,
): readonly (readonly Person[])[] {
  const signers = people.filter(({ file }) => !comparable(file) || comparable(file) === comparable(drawing));
  if (signers.length === 0) return [];
  return isOneEach ? signers.map((signer) => [signer]) : [signers];
}
