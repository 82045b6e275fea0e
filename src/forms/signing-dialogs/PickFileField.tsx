import { Button } from "@app/widgets/button/Button";
import { useId, useRef } from "react";

export interface PickedBytes {
  readonly name: string;
  readonly bytes: Uint8Array;
}

interface PickFileFieldProps {
  readonly label: string;
  /** What the button says until a file is picked. */
  readonly prompt: string;
  readonly types: string;
  readonly file: PickedBytes | null;
  readonly onPick: (file: PickedBytes) => void;
  /** The file was picked, but can't be read. */
  readonly onFailure: (sentence: string) => void;
}

/** A button that lets the person pick one file, and then shows its name. */
export function PickFileField({ label, prompt, types, file, onPick, onFailure }: PickFileFieldProps) {
  const labelId = useId();
  const picker = useRef<HTMLInputElement>(null);
  const take = async (picked: File | undefined) => {
    if (!picked) return;
    try {
      onPick({ name: picked.name, bytes: new Uint8Array(await picked.arrayBuffer()) });
    } catch {
      onFailure("That file could not be read");
    }
  };
  return (
    <div className="field pick-file">
      <span id={labelId}>{label}</span>
      <Button label={`${label}: ${file?.name ?? prompt}`} onClick={() => picker.current?.click()}>
        <span className="cut">{file?.name ?? prompt}</span>
      </Button>
      <input
        ref={picker}
        type="file"
        hidden
        aria-labelledby={labelId}
        accept={types}
        onChange={({ target }) => {
          void take(target.files?.[0]);
          target.value = ""; // so that the same file can be picked again
        }}
      />
    </div>
  );
}
