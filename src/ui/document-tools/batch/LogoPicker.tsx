/*
 * Turns a picked picture file into a checked logo and hands it up through onChange. It holds no
 * state of its own: the text beside the button is made from the logo that the parent passes back.
 */
import type { Logo } from "@app/commands/document-tools/steps/logo";
import { FileButton } from "@app/widgets/button/FileButton";

interface LogoPickerProps {
  readonly logo: Logo | null;
  readonly disabled: boolean;
  readonly onChange: (logo: Logo | null) => void;
  readonly onMessage: (message: string | null) => void;
}

/** The picture is a file, so it is chosen for each run and not kept with the action. */
export function LogoPicker({ logo, disabled, onChange, onMessage }: LogoPickerProps) {
  const take = async ([file]: readonly File[]) => {
    onMessage(null);
    try {
      const { checkLogo } = await import("@app/commands/document-tools/steps/logo");
      onChange(checkLogo(new Uint8Array(await file.arrayBuffer())));
    } catch (error) {
      // A picture that fails also takes away the logo chosen before, so the error does not stand
      // beside an older picture.
      onChange(null);
      onMessage((error as Error).message);
    }
  };
  const kind = logo?.type === "png" ? "PNG" : "JPEG";
  return (
    <div className="line">
      <FileButton label="Logo picture file" accept="image/png,image/jpeg" disabled={disabled} onPick={take}>
        Logo picture
      </FileButton>
      <span className="quiet">{logo ? `${kind}, ${logo.width} x ${logo.height} px` : "none chosen"}</span>
    </div>
  );
}
