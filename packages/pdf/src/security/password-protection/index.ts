export { checkPassword, type PasswordLabel, PasswordRuleError, passwordProblem } from "./passwordRules";
export { DEFAULT_PERMISSIONS, type FilePermissions, permissionBits, restrictsPermissions } from "./permissions";
export { type ProtectionOptions, protectWithPasswords, storedFileId } from "./protectWithPasswords";
export { makeR6Values, type Revision6Values } from "./revision6Values";
