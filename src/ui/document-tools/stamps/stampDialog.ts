/*
 * One shared switch for the open dialog; showing null closes it.
 */
import { DialogSwitch } from "@app/state/dialogSwitch";

export const stampDialog = new DialogSwitch<"Header" | "Watermark" | "Bates" | "Optimise">();

export const closeStampDialog = () => stampDialog.show(null);
