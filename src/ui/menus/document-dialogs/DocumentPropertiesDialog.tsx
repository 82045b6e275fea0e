import "./documentDialogs.css";
import { bytesForEdit } from "@app/commands/pages/command-frame/drawingBytes";
import { op } from "@app/commands/pages/command-frame/op";
import { reopenWith } from "@app/commands/pages/command-frame/reopening";
import { requireDocumentBytes } from "@app/state/app-store/documentBytes";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Empty, Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import {
  type DocProps,
  type EditableProps,
  MAX_FIELD_CHARS,
  readDocProps,
  writeDocProps,
} from "@quorvel/editing/pages/standards/document-properties/documentProperties";
import { useEffect, useState } from "react";
import { dateText, exactFileSize, pageSizeText } from "./propertyTexts";

interface DocumentFacts extends DocProps {
  readonly fileSize: number;
}

type Reading =
  | { readonly kind: "reading" }
  | { readonly kind: "failed"; readonly reason: string }
  | { readonly kind: "read"; readonly facts: DocumentFacts };

const LABEL = "Document properties";

/** What the open drawing's file says of itself, and the part of it that people may change. */
export function DocumentPropertiesDialog({ onClose }: { readonly onClose: () => void }) {
  const [reading, setReading] = useState<Reading>({ kind: "reading" });
  useEffect(() => {
    let isThere = true;
    void readFacts().then((next) => {
      if (isThere) setReading(next);
    });
    return () => {
      isThere = false;
    };
  }, []);
  if (reading.kind === "read") return <PropertiesForm facts={reading.facts} onClose={onClose} />;
  return (
    <DialogShell
      title={LABEL}
      onClose={onClose}
      isReading={reading.kind === "reading"}
      footer={<Button onClick={onClose}>Cancel</Button>}
    >
      {reading.kind === "reading" ? <Empty text="Reading..." /> : <Notice tone="warn" text={reading.reason} />}
    </DialogShell>
  );
}

async function readFacts(): Promise<Reading> {
  try {
    const isLocked = frontDrawing()?.lock != null; // the bytes of a protected drawing are held unlocked
    const bytes = await requireDocumentBytes(engineInFront());
    const props = await readDocProps(bytes);
    return { kind: "read", facts: { ...props, encrypted: props.encrypted || isLocked, fileSize: bytes.length } };
  } catch (error) {
    return { kind: "failed", reason: messageOf(error) };
  }
}

function PropertiesForm({ facts, onClose }: { readonly facts: DocumentFacts; readonly onClose: () => void }) {
  const before = editableProps(facts);
  const [props, setProps] = useState(before);
  /** A signed file is only written once that was confirmed. */
  const [isArmed, setArmed] = useState(false);
  const [warnings, setWarnings] = useState<readonly string[]>([]);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const isUnchanged = (Object.keys(before) as (keyof EditableProps)[]).every((key) => props[key] === before[key]);
  const { encrypted, signed, pdfa } = facts;

  const save = async () => {
    if (signed && !isArmed) return setArmed(true);
    const written = await saveProperties(props, signed);
    if (written?.length === 0) onClose();
    else if (written) setWarnings(written);
  };
  const textField = (key: "title" | "author" | "subject" | "keywords", label: string) => (
    <Field label={label}>
      <input
        className="input"
        value={props[key]}
        maxLength={MAX_FIELD_CHARS}
        disabled={encrypted}
        autoComplete="off"
        onChange={(event) => setProps({ ...props, [key]: event.target.value })}
      />
    </Field>
  );
  if (warnings.length > 0) {
    return (
      <DialogShell title={LABEL} onClose={onClose} footer={<Button onClick={onClose}>Close</Button>}>
        {warnings.map((warning) => (
          <Notice key={warning} tone="warn" text={warning} />
        ))}
      </DialogShell>
    );
  }
  return (
    <DialogShell
      title={LABEL}
      onClose={onClose}
      footer={
        <>
          <span className="quiet" role="status">
            {isArmed && "Saving invalidates the signatures. Save anyway?"}
          </span>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            kind="primary"
            disabled={isBusy || encrypted || (isUnchanged && !isArmed)}
            onClick={onFirstClick(save)}
          >
            {isArmed ? "Save anyway" : "Save"}
          </Button>
        </>
      }
    >
      {signed && <Notice tone="warn" text="Signed: saving new properties invalidates the signatures." />}
      {pdfa && (
        <Notice
          tone="info"
          text={`PDF/A-${pdfa.part}${pdfa.conformance.toLowerCase()}: the metadata is kept in step, so the claim stays. A save drops it when other changes break the standard.`}
        />
      )}
      {textField("title", "Title")}
      {textField("author", "Author")}
      {textField("subject", "Subject")}
      {textField("keywords", "Keywords")}
      <CheckRow
        label="Show the title, not the file name, when opened"
        value={props.displayDocTitle}
        disabled={encrypted}
        onChange={(displayDocTitle) => setProps({ ...props, displayDocTitle })}
      />
      <FactList facts={facts} />
      <FontList facts={facts} />
    </DialogShell>
  );
}

function editableProps({ title, author, subject, keywords, displayDocTitle }: DocProps): EditableProps {
  return {
    title: title ?? "",
    author: author ?? "",
    subject: subject ?? "",
    keywords: keywords ?? "",
    displayDocTitle,
  };
}

/** Warnings about what was written; null when nothing was, of which the person has been told. */
async function saveProperties(props: EditableProps, allowSigned: boolean): Promise<readonly string[] | null> {
  if (sessionRefuses("saveCopy")) return null;
  let warnings: readonly string[] = [];
  const isDone = await op(LABEL, async () => {
    const written = await writeDocProps(await bytesForEdit(), props, { allowSigned });
    await reopenWith(LABEL, written.bytes);
    warnings = written.warnings;
  });
  return isDone ? warnings : null;
}

function FactList({ facts }: { readonly facts: DocumentFacts }) {
  const name = useAppStore(({ doc }) => doc.name);
  const yesOrNo = (isSo: boolean) => (isSo ? "Yes" : "No");
  const size = facts.pageSize && `${pageSizeText(facts.pageSize)}${facts.mixedSizes ? ", mixed" : ""}`;
  const rows: readonly (readonly [string, string])[] = [
    ["File", name || "-"],
    ["Size", exactFileSize(facts.fileSize)],
    ["Pages", String(facts.pageCount)],
    ["Page size", size ?? "-"],
    ["PDF version", facts.pdfVersion],
    ["Producer", facts.producer || "-"],
    ["Created by", facts.creator || "-"],
    ["Created", dateText(facts.created)],
    ["Modified", dateText(facts.modified)],
    ["Tagged", yesOrNo(facts.tagged)],
    ["Encrypted", yesOrNo(facts.encrypted)],
    ["Signed", yesOrNo(facts.signed)],
  ];
  return (
    <dl className="document-facts">
      {rows.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

function FontList({ facts: { fonts, fontsTruncated } }: { readonly facts: DocumentFacts }) {
  return (
    <details className="document-fonts">
      <summary>{`Fonts (${fonts.length}${fontsTruncated ? "+" : ""})`}</summary>
      {fonts.length === 0 ? (
        <p className="quiet">No fonts.</p>
      ) : (
        <ul>
          {fonts.map(({ name, type, embedded, subset }) => (
            <li key={`${name} ${type} ${embedded}`}>
              {name} <span className="quiet">{`${type}, ${embeddedText(embedded, subset)}`}</span>
            </li>
          ))}
        </ul>
      )}
    </details>
  );
}

function embeddedText(embedded: boolean, subset: boolean): string {
  if (!embedded) return "not embedded";
  return subset ? "embedded subset" : "embedded";
}
