import "./documentDialogs.css";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { requireDocumentBytes } from "@app/state/app-store/documentBytes";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { NameField } from "@app/widgets/field/NameField";
import { Empty, Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import {
  type DestinationChange,
  type DestinationEdit,
  type DestinationEntry,
  listDestinations,
  MAX_DEST_NAME_CHARS,
} from "@quorvel/editing/pages/navigation/named-destinations/namedDestinations";
import { useCallback, useEffect, useRef, useState } from "react";
import { changeDestination, deletedText, renamedText, usesText } from "./destinationChanges";

/** What a row is asked for: its new name, or whether it may go although links use it. */
interface OpenRow {
  readonly name: string;
  readonly for: "rename" | "delete";
}

/** The places of the drawing that links and bookmarks know by a name. */
export function DestinationsDialog({ onClose }: { readonly onClose: () => void }) {
  const { rows, failure, read } = useDestinations();
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [message, setMessage] = useState<string | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);
  const [openRow, setOpenRow] = useState<OpenRow | null>(null);

  /** Tells whether it was done. */
  const change = async (label: string, wanted: DestinationChange, say: (edit: DestinationEdit) => string) => {
    setMessage(null);
    setRefusal(null);
    const outcome = await changeDestination(label, wanted);
    if (outcome.kind === "refused") setRefusal(outcome.reason);
    if (outcome.kind === "done") {
      setMessage(say(outcome.edit));
      setOpenRow(null);
    }
    if (outcome.kind === "done" || outcome.kind === "failed") await read();
    return outcome.kind === "done";
  };
  const rename = (from: string, to: string | null) => {
    if (to === null) setOpenRow(null);
    else void change("Rename destination", { op: "rename", from, to }, renamedText);
  };
  const remove = (row: DestinationEntry) => {
    const isArmed = openRow?.for === "delete" && openRow.name === row.name;
    if (row.uses > 0 && !isArmed) setOpenRow({ name: row.name, for: "delete" });
    else void change("Delete destination", { op: "delete", name: row.name }, deletedText);
  };
  return (
    <DialogShell
      title="Destinations"
      onClose={onClose}
      wide
      isReading={rows === null && failure === null}
      footer={
        <>
          <span className="quiet" role="status">
            {message}
          </span>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <AddRow
        isBusy={isBusy}
        onAdd={(name, page) => {
          const said = `Added "${name}" on page ${page}.`;
          return change("Add destination", { op: "add", name, page: page - 1 }, () => said);
        }}
      />
      {(refusal ?? failure) && <Notice tone="warn" text={(refusal ?? failure)!} />}
      {rows === null && <Empty text="Reading the destinations..." />}
      {rows?.length === 0 && <Empty text="This drawing has no named destinations." />}
      {rows !== null && rows.length > 0 && (
        <div className="destination-list">
          <table className="table" aria-label="Destinations">
            <thead>
              <tr>
                <th scope="col">Name</th>
                <th scope="col" className="number">
                  Page
                </th>
                <th scope="col">Used by</th>
                <th scope="col">
                  <span className="unseen">Actions</span>
                </th>
              </tr>
            </thead>
            <tbody>
              {rows.map((row) => (
                <DestinationRow
                  key={row.name}
                  row={row}
                  open={openRow?.name === row.name ? openRow.for : null}
                  isBusy={isBusy}
                  onRename={() => setOpenRow({ name: row.name, for: "rename" })}
                  onNewName={(to) => rename(row.name, to)}
                  onDelete={() => remove(row)}
                />
              ))}
            </tbody>
          </table>
        </div>
      )}
    </DialogShell>
  );
}

interface Destinations {
  /** Null until they are read. */
  readonly rows: readonly DestinationEntry[] | null;
  readonly failure: string | null;
}

function useDestinations() {
  const [state, setState] = useState<Destinations>({ rows: null, failure: null });
  const reads = useRef(0);
  const read = useCallback(async () => {
    const turn = ++reads.current;
    const next = await readDestinations();
    if (turn === reads.current) setState(next);
  }, []);
  useEffect(() => {
    void read();
    return () => {
      reads.current++;
    };
  }, [read]);
  return { ...state, read };
}

async function readDestinations(): Promise<Destinations> {
  try {
    const bytes = await requireDocumentBytes(engineInFront());
    return { rows: await listDestinations(bytes, { thisFile: appStore.get().doc.name }), failure: null };
  } catch (error) {
    return { rows: [], failure: messageOf(error) };
  }
}

interface AddRowProps {
  readonly isBusy: boolean;
  /** Tells whether it was added. */
  readonly onAdd: (name: string, page: number) => Promise<boolean>;
}

function AddRow({ isBusy, onAdd }: AddRowProps) {
  const count = useAppStore(({ doc }) => doc.pages.length);
  const [name, setName] = useState("");
  const [page, setPage] = useState(() => String(appStore.get().page));
  const isPage = /^\s*\d+\s*$/.test(page) && Number(page) >= 1 && Number(page) <= count;
  const add = async () => {
    if (await onAdd(name.trim(), Number(page))) setName("");
  };
  return (
    <Form
      className="add-destination"
      onSubmit={() => {
        if (!isBusy && name.trim() && isPage) void add();
      }}
    >
      <Field label="Name">
        <input
          className="input"
          value={name}
          maxLength={MAX_DEST_NAME_CHARS}
          spellCheck={false}
          autoComplete="off"
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
      <Field label={`Page (1 to ${count})`}>
        <input
          className="input"
          value={page}
          inputMode="numeric"
          autoComplete="off"
          aria-invalid={!isPage}
          onChange={(event) => setPage(event.target.value)}
        />
      </Field>
      <Button submits disabled={isBusy || !name.trim() || !isPage}>
        Add destination
      </Button>
    </Form>
  );
}

interface DestinationRowProps {
  readonly row: DestinationEntry;
  readonly open: OpenRow["for"] | null;
  readonly isBusy: boolean;
  readonly onRename: () => void;
  /** Gets null when the name stays. */
  readonly onNewName: (name: string | null) => void;
  readonly onDelete: () => void;
}

function DestinationRow({ row, open, isBusy, onRename, onNewName, onDelete }: DestinationRowProps) {
  const { name, page, uses } = row;
  if (open === "rename") {
    return (
      <tr>
        <td colSpan={4}>
          <span className="row-actions">
            <NameField
              small
              label={`New name for ${name}`}
              name={name}
              maxLength={MAX_DEST_NAME_CHARS}
              buttons={["Rename", "Cancel"]}
              onClose={(typed) => onNewName(typed?.trim() || null)}
            />
          </span>
        </td>
      </tr>
    );
  }
  return (
    <tr>
      <td>
        <span className="cut destination-name" title={name}>
          {name}
        </span>
      </td>
      <td className="number">{page === null ? "none" : page + 1}</td>
      <td>{usesText(row)}</td>
      <td>
        <span className="row-actions">
          <Button kind="link" label={`Rename ${name}`} onClick={onRename}>
            Rename
          </Button>
          <Button
            kind="link"
            label={open === "delete" ? undefined : `Delete ${name}`}
            disabled={isBusy}
            onClick={onFirstClick(onDelete)}
          >
            {open === "delete" ? `Delete anyway (${countText(uses, "link")} use it)` : "Delete"}
          </Button>
        </span>
      </td>
    </tr>
  );
}
