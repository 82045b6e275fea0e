import { type DialogIconName, dialogIcons } from "@app/model/tool-registry/icons";
import { Icon } from "../icon";

interface DialogIconProps {
  readonly name: DialogIconName;
  readonly size?: number;
  readonly spin?: boolean;
}

/** Icons by the names of the page dialogs. */
export function DialogIcon({ name, size, spin }: DialogIconProps) {
  return <Icon name={dialogIcons[name]} size={size} spin={spin} />;
}
