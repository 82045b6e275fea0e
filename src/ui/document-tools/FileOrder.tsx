import { shortenName } from "@app/model/wording";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { classNames } from "@app/widgets/classNames";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { type ReactNode, useState } from "react";

interface FileOrderProps<File> {
  readonly label: string;
  readonly files: readonly File[];
  readonly disabled: boolean;
  readonly onChange: (files: readonly File[]) => void;
  /** What a row shows beside the name. */
  readonly children: (file: File, index: number) => ReactNode;
}

/** Files that people put in order, by their buttons or with the pointer, before something is made of them. */
export function FileOrder<File extends { readonly id: number; readonly name: string }>({
  label,
  files,
  disabled,
  onChange,
  children,
}: FileOrderProps<File>) {
  const [dragged, setDragged] = useState<number | null>(null);
  const [over, setOver] = useState<number | null>(null);
  const endDrag = () => {
    setDragged(null);
    setOver(null);
  };
  if (files.length === 0) return null;
  const move = (from: number, to: number) => {
    onChange(files.toSpliced(from, 1).toSpliced(to, 0, files[from]!));
    announceLive(`${files[from]!.name} is now ${to + 1} of ${files.length}.`);
  };
  return (
    <ul className="files" aria-label={label}>
      {files.map((file, index) => (
        <li
          key={file.id}
          className={classNames(over === index && dragged !== index && "target")}
          onDragOver={(event) => {
            if (dragged === null) return;
            event.preventDefault();
            setOver(index);
          }}
          onDrop={(event) => {
            if (dragged === null) return;
            event.preventDefault();
            move(dragged, index);
            endDrag();
          }}
        >
          {/* biome-ignore lint/a11y/noStaticElementInteractions: for the pointer alone; in a row that moves as a whole no text could be marked */}
          <span
            className="fill cut"
            title={file.name}
            draggable={!disabled}
            onDragStart={({ dataTransfer, currentTarget }) => {
              dataTransfer.effectAllowed = "move";
              dataTransfer.setDragImage(currentTarget.parentElement!, 0, 0);
              setDragged(index);
            }}
            onDragEnd={endDrag}
          >
            {shortenName(file.name)}
          </span>
          {children(file, index)}
          <BarButton
            small
            icon="up"
            label={`Move ${file.name} up`}
            disabled={disabled || index === 0}
            onClick={() => move(index, index - 1)}
          />
          <BarButton
            small
            icon="down"
            label={`Move ${file.name} down`}
            disabled={disabled || index === files.length - 1}
            onClick={() => move(index, index + 1)}
          />
          <BarButton
            small
            icon="close"
            label={`Remove ${file.name}`}
            disabled={disabled}
            onClick={() => onChange(files.toSpliced(index, 1))}
          />
        </li>
      ))}
    </ul>
  );
}
