/*
 * Shows the recipients of an encrypted copy, with a toggle for each right, and adds more from
 * certificate files. The list belongs to the parent: changes go up as functions from the old list
 * to the new one. That matters because files are read one after another, and the person may toggle
 * a right or remove a recipient in the meantime. Files that yield no certificate are gathered into
 * one message at the end.
 */
import type { IconName } from "@app/model/tool-registry/icons";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { holderName } from "@quorvel/forms/digital/certificates/certificateNames";
import { readCertificates } from "@quorvel/forms/digital/certificates/readCertificates";
import { useRef } from "react";
import { ALL_RIGHTS, type RecipientRights, RIGHT_LABELS, RIGHTS } from "./securityPolicies";

export interface ChosenRecipient {
  readonly name: string;
  /**
   * The certificate's bytes, which go into the encryption and, as base64, into a saved policy. The
   * name is just for showing.
   */
  readonly der: Uint8Array;
  readonly rights: RecipientRights;
}

const RIGHT_ICONS: Readonly<Record<keyof RecipientRights, IconName>> = {
  print: "print",
  change: "contentEdit",
  copy: "copy",
  fill: "signature",
  pages: "thumbnails",
};

interface RecipientFieldsProps {
  readonly recipients: readonly ChosenRecipient[];
  /**
   * Takes a function, not a finished list, so that each change starts from the parent's latest
   * recipients.
   */
  readonly onChange: (change: (recipients: readonly ChosenRecipient[]) => readonly ChosenRecipient[]) => void;
  readonly onMessage: (failure: string | null) => void;
}

/** For whom a copy is encrypted, and what each may do with it. */
export function RecipientFields({ recipients, onChange, onMessage }: RecipientFieldsProps) {
  const picker = useRef<HTMLInputElement>(null);
  const addFiles = async (files: readonly File[]) => {
    const refused: string[] = [];
    for (const file of files) {
      // One file may hold several certificates, each of which becomes a recipient. An empty result
      // means that the file could not be read or had none, and the loop goes on with the next
      // file.
      const added = await recipientsIn(file);
      if (added.length === 0) refused.push(`${file.name} is not a certificate.`);
      onChange((before) => [...before, ...added]);
    }
    // Sent even when nothing was refused: null then clears a message left from before.
    onMessage(refused.length > 0 ? refused.join(" ") : null);
  };
  return (
    <div className="field">
      <span>Recipients</span>
      {recipients.length > 0 && (
        <ul className="recipients" aria-label="Recipients">
          {recipients.map(({ name, rights }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same certificate may be there twice
            <li key={index}>
              <span className="cut fill" title={name}>
                {name}
              </span>
              <fieldset aria-label={`${name} may`}>
                {RIGHTS.map((right) => (
                  <BarButton
                    key={right}
                    icon={RIGHT_ICONS[right]}
                    label={RIGHT_LABELS[right]}
                    pressed={rights[right]}
                    small
                    onClick={() =>
                      onChange((before) => {
                        // Reads the rights from the latest list and not from the rendered row, so
                        // two quick clicks on one right turn it over and back. A new list and new
                        // objects are made, and the old ones stay unchanged.
                        const { rights: given, ...recipient } = before[index];
                        return before.with(index, { ...recipient, rights: { ...given, [right]: !given[right] } });
                      })
                    }
                  />
                ))}
              </fieldset>
              <BarButton
                icon="trash"
                label={`Remove ${name}`}
                help="Remove"
                small
                onClick={() => onChange((before) => before.toSpliced(index, 1))}
              />
            </li>
          ))}
        </ul>
      )}
      <div>
        <Button icon="addColour" label="Add recipient certificates" onClick={() => picker.current?.click()}>
          Add certificates
        </Button>
      </div>
      <input
        ref={picker}
        type="file"
        hidden
        multiple
        aria-label="Add recipient certificates"
        accept=".cer,.crt,.pem,.der"
        onChange={({ target }) => {
          // The files are copied into an array first, because emptying the input on the next line
          // also empties its file list, while addFiles is still reading.
          void addFiles([...(target.files ?? [])]);
          target.value = ""; // so that the same file can be picked again
        }}
      />
    </div>
  );
}

async function recipientsIn(file: File): Promise<readonly ChosenRecipient[]> {
  try {
    const certificates = readCertificates(new Uint8Array(await file.arrayBuffer()));
    return certificates.map(({ der, subject }) => {
      // The slice gives each recipient its own copy of the bytes, independent of the buffer that
      // the whole file was read into. New recipients start with all rights, to be taken away by
      // hand.
      return { name: holderName(subject), der: der.slice(), rights: ALL_RIGHTS };
    });
  } catch {
    return [];
  }
}
