import { type ComponentProps, useRef } from "react";
import { Button } from "./Button";

interface FileButtonProps extends Omit<ComponentProps<typeof Button>, "label" | "submits" | "onClick" | "ref"> {
  /** Of the file picker. */
  readonly label: string;
  readonly accept?: string;
  readonly multiple?: boolean;
  /** Asks for a folder, and gives all files in it. */
  readonly isFolder?: boolean;
  /** Gets one file at least. */
  readonly onPick: (files: readonly File[]) => unknown;
}

/** A button that asks for files. */
export function FileButton({ label, accept, multiple, isFolder, onPick, ...button }: FileButtonProps) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button {...button} onClick={() => picker.current?.click()} />
      <input
        ref={picker}
        type="file"
        hidden
        aria-label={label}
        accept={accept}
        multiple={multiple}
        webkitdirectory={isFolder ? "" : undefined}
        onChange={({ currentTarget }) => {
          const files = [...(currentTarget.files ?? [])];
          currentTarget.value = ""; // so that the same file can be picked again
          if (files.length > 0) onPick(files);
        }}
      />
    </>
  );
}
