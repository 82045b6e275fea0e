import { Button } from "@app/widgets/button";
import type { IconName } from "@app/widgets/icon";
import { useRef } from "react";

interface FileButtonProps {
  readonly icon?: IconName;
  /** Of the file picker. */
  readonly label: string;
  readonly accept: string;
  readonly onPick: (file: File) => unknown;
  readonly children: string;
}

/** A button that asks for a file. */
export function FileButton({ icon, label, accept, onPick, children }: FileButtonProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button icon={icon} onClick={() => input.current?.click()}>
        {children}
      </Button>
      <input
        ref={input}
        type="file"
        hidden
        aria-label={label}
        accept={accept}
        onChange={({ target }) => {
          const file = target.files?.[0];
          target.value = ""; // the same file may be chosen again
          if (file) onPick(file);
        }}
      />
    </>
  );
}
