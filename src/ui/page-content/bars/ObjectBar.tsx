/*
 * Shows the commands for one chosen text or picture, in a ContentBar that stands by the object's
 * bounds. A text gets the style controls of TextBar and, where canEditText allows it, a button
 * that opens the text editor; a picture gets replacing and saving. Arranging and deleting are
 * offered for both. Apart from opening the editor, the commands are not handed the object: they
 * get the change alone, or nothing.
 */
import { userUnitOn } from "@app/commands/content/contentCommands";
import {
  arrangeSelected,
  clearChoice,
  deleteSelectedObject,
  restyleSelectedText,
} from "@app/commands/content/edit-commands/chosenObjects";
import { canEditText } from "@app/commands/content/edit-commands/scannedText";
import { openTextEditor } from "@app/commands/content/edit-commands/textEditor";
import { replaceSelectedImage, saveSelectedImage } from "@app/commands/content/picture-and-snip/pictureCommands";
import type { ChosenObject } from "@app/commands/content/redaction-marks/pageEditStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { ContentBar } from "./ContentBar";
import { TextBar } from "./TextBar";

/** What can be done with the chosen text or picture, above it. */
export function ObjectBar({ page, object }: ChosenObject) {
  // A kind other than text is treated as a picture.
  const isText = object.kind === "text";
  return (
    <ContentBar label={isText ? "Text" : "Image"} page={page} area={object.bounds} onEscape={clearChoice}>
      {isText ? (
        <>
          {canEditText(object) && (
            <BarButton icon="rename" label="Edit text" onClick={() => openTextEditor(page, object)} />
          )}
          <TextBar
            style={object.style}
            userUnit={userUnitOn(page)}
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
    </ContentBar>
  );
}

/**
 * The ids go to arrangeSelected as they are, so they must stay the words it accepts; `as const`
 * keeps them literal for the type check.
 */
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
