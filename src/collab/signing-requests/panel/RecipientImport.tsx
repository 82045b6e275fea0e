/*
 * Reads a CSV file of people into the signers of the request form. The rows that were taken join
 * the signers, while the refused ones stay in the form as rejected, each with a small editor to
 * correct and add it or to drop it. Both ways in first leave out signers with neither name nor
 * e-mail, and both give the new signer a fresh row id.
 */
import { decodeCsv } from "@app/measure/csvText";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { useState } from "react";
import {
  type ListedSigner,
  MAX_NAME,
  placeInList,
  type RejectedRow,
  readRecipientList,
  recipientProblem,
} from "../client/recipients";
import { newRowId, requestForm, type SignerRow, useRequestForm } from "./requestForm";

/** A table of people is far smaller. In bytes. */
const MAX_TABLE = 1024 * 1024;
/**
 * Counted over the rows read, refused ones included. A table of 1000 rows passes; one of 1001 is
 * turned down as a whole.
 */
const MAX_ROWS = 1000;

/** Adds the people of a table to the signers. Rows that can't be taken are shown to be mended. */
export function RecipientImport() {
  const imported = useRequestForm((form) => form.imported);
  const rejected = useRequestForm((form) => form.rejected);
  return (
    <div className="import">
      <FileButton
        icon="csv"
        help="Add the people in a CSV file (name, e-mail, and optionally role, order and file)"
        label="Recipients file"
        accept=".csv,text/csv,text/plain"
        onPick={([file]) => importRecipients(file!)}
      >
        Import recipients (CSV)
      </FileButton>
      {imported && <p role="status">{imported}</p>}
      {rejected.length > 0 && (
        <ul aria-label="Rejected rows">
          {rejected.map((row) => (
            <Rejected key={row.line} row={row} />
          ))}
        </ul>
      )}
    </div>
  );
}

/** The rows that nobody has filled in make room. */
const filled = ({ signers }: { readonly signers: readonly SignerRow[] }) =>
  signers.filter(({ name, email }) => name.trim() !== "" || email.trim() !== "");

/**
 * The spread carries over whatever else the list gave for the person. A missing role becomes an
 * empty text, which the role input needs, and the field is null until someone draws it.
 */
const signerOf = (person: ListedSigner): SignerRow => ({
  ...person,
  id: newRowId(),
  role: person.role ?? "",
  field: null,
});

async function importRecipients(file: File): Promise<void> {
  // Each early end also clears the refused rows of the import before, so the list never belongs to
  // another file than the message.
  const tell = (imported: string) => requestForm.set({ imported, rejected: [] });
  // Checked before the file is read, so that a huge one is not loaded into memory.
  if (file.size > MAX_TABLE) return tell("That file could not be read.");
  let text: string;
  try {
    text = decodeCsv(new Uint8Array(await file.arrayBuffer()));
  } catch {
    return tell("That file could not be read.");
  }
  // Taken after the await, so signers typed while the file was loading are kept.
  const signers = filled(requestForm.get());
  const { read, rows, rejected } = readRecipientList(text, signers);
  if (read === 0) return tell("The file has no rows to read.");
  if (read > MAX_ROWS) return tell(`The file has more than ${MAX_ROWS} rows. Nobody was added.`);
  requestForm.set({
    imported: `${file.name}: ${read} rows read, ${rows.length} added, ${rejected.length} rejected.`,
    rejected,
    ...(rows.length > 0 && { signers: [...signers, ...rows.map(signerOf)] }),
  });
}

/**
 * The typed name and e-mail live here until Add succeeds. The list is keyed by line, so they
 * survive a change of the reason.
 */
function Rejected({ row }: { readonly row: RejectedRow }) {
  const [name, setName] = useState(row.name);
  const [email, setEmail] = useState(row.email);
  const { line, reason } = row;
  // A function, so that the form is read at the click and not at the last render.
  const others = () => requestForm.get().rejected.filter((one) => one.line !== line);
  const add = () => {
    // Takes off line and reason, which belong to the refused row only; the rest of the row goes
    // along with the corrected name and e-mail.
    const { line: _, reason: __, ...person } = { ...row, name: name.trim(), email: email.trim() };
    const signers = filled(requestForm.get());
    // Tested against the signers as they are now, since the list may have changed after the
    // import.
    const problem = recipientProblem(person, new Set(signers.map(placeInList)));
    // One set both adds the signer and removes the refused row, so the person is never seen in
    // both lists.
    if (!problem) requestForm.set({ signers: [...signers, signerOf(person)], rejected: others() });
    else {
      // Still refused: only this row gets the new reason, and the others keep theirs.
      const change = (one: RejectedRow) => (one.line === line ? { ...one, reason: problem } : one);
      requestForm.set(({ rejected }) => ({ rejected: rejected.map(change) }));
    }
  };
  return (
    <li>
      <p>{`Row ${line}: ${reason}`}</p>
      <input
        className="input"
        aria-label="Name"
        placeholder="Name"
        value={name}
        maxLength={MAX_NAME}
        onChange={({ target }) => setName(target.value)}
      />
      <input
        className="input"
        aria-label="E-mail"
        placeholder="E-mail"
        value={email}
        maxLength={MAX_NAME}
        onChange={({ target }) => setEmail(target.value)}
      />
      <div className="row">
        <Button onClick={onFirstClick(add)}>Add</Button>
        <Button kind="link" onClick={onFirstClick(() => requestForm.set({ rejected: others() }))}>
          Drop
        </Button>
      </div>
    </li>
  );
}
