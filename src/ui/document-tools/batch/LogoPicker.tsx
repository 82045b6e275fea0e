import type { Logo } from "@app/commands/document-tools/steps";
import { Button } from "@app/widgets/button";
import { useRef } from "react";

interface LogoPickerProps {
  readonly logo: Logo | null;
  readonly disabled: boolean;
  readonly onChange: (logo: Logo | null) => void;
  readonly onMessage: (message: string | null) => void;
}

/** The picture is a file, so it is chosen for each run and not kept with the action. */
export function LogoPicker({ logo, disabled, onChange, onMessage }: LogoPickerProps) {
  const picker = useRef<HTMLInputElement>(null);
  const take = async (file: File | undefined) => {
    if (!file) return;
    onMessage(null);
    try {
      const { checkLogo } = await import("@app/commands/document-tools/steps/logo");
      onChange(checkLogo(new Uint8Array(await file.arrayBuffer())));
    } catch (error) {
      onChange(null);
      onMessage((error as Error).message);
    }
  };
  const kind = logo?.type === "png" ? "PNG" : "JPEG";
  return (
    <div className="line">
      <Button disabled={disabled} onClick={() => picker.current?.click()}>
        Logo picture
      </Button>
      <span className="quiet">{logo ? `${kind}, ${logo.width} x ${logo.height} px` : "none chosen"}</span>
      <input
        ref={picker}
        type="file"
        hidden
        aria-label="Logo picture file"
        accept="image/png,image/jpeg"
        onChange={({ currentTarget }) => {
          const [file] = currentTarget.files ?? [];
          currentTarget.value = ""; // so that the same file can be picked again
          void take(file);
        }}
      />
    </div>
  );
}
