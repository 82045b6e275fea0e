export { PasswordPrompt } from "./PasswordPrompt";
export { SignDigitallyDialog } from "./SignDigitallyDialog";
