import {
  arrangeSelected,
  canEditText,
  clearChoice,
  deleteSelectedObject,
  openTextEditor,
  restyleSelectedText,
} from "@app/commands/content/edit-commands";
import { replaceSelectedImage, saveSelectedImage } from "@app/commands/content/picture-and-snip";
import { type ChosenObject, pageEditStore } from "@app/commands/content/redaction-marks/store";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls";
import { MenuButton } from "@app/widgets/menu";
import { useEscape } from "@app/widgets/popup";
import { TextBar } from "./TextBar";
import { useBarPlace } from "./useBarPlace";

/** What can be done with the chosen text or picture, above it. */
export function ObjectBar({ page, object }: ChosenObject) {
  const isBusy = useStore(pageEditStore, ({ busy }) => busy !== null);
  const { layer, bar, style } = useBarPlace(page, object.bounds);
  useEscape(true, clearChoice);
  const isText = object.kind === "text";
  return (
    <div ref={layer}>
      <div
        ref={bar}
        className="pop float-bar content-bar"
        role="toolbar"
        aria-label={isText ? "Text" : "Image"}
        aria-busy={isBusy}
        style={style}
      >
        {isText ? (
          <>
            {canEditText(object) && (
              <BarButton icon="rename" label="Edit text" onClick={() => openTextEditor(page, object)} />
            )}
            <TextBar
              style={object.style}
              text={object.text}
              multiLine={object.lines.length > 1}
              onChange={(change, label) => void restyleSelectedText(change, label)}
            />
          </>
        ) : (
          <>
            <BarButton icon="addImage" label="Replace image" onClick={replaceSelectedImage} />
            <BarButton icon="download" label="Save image" onClick={() => void saveSelectedImage()} />
          </>
        )}
        <i className="divider" />
        <ArrangeMenu />
        <BarButton icon="trash" label="Delete" shortcut="Del" onClick={() => void deleteSelectedObject()} />
      </div>
    </div>
  );
}

const ARRANGEMENTS = [
  { id: "front", label: "Bring to front", icon: "bringFront" },
  { id: "forward", label: "Bring forward", icon: "up" },
  { id: "backward", label: "Send backward", icon: "down" },
  { id: "back", label: "Send to back", icon: "sendBack" },
] as const;

function ArrangeMenu() {
  return (
    <MenuButton
      icon="bringFront"
      label="Arrange"
      arrow
      rows={ARRANGEMENTS}
      onPick={(how) => void arrangeSelected(how)}
    />
  );
}
