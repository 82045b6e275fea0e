/** What a file allows those who opened it without its permissions password. */
export interface FilePermissions {
  readonly print: "none" | "low" | "high";
  readonly modify: boolean;
  readonly copy: boolean;
  readonly annotate: boolean;
  readonly fillForms: boolean;
  readonly accessibility: boolean;
  readonly assemble: boolean;
}

export const DEFAULT_PERMISSIONS: FilePermissions = {
  print: "high",
  modify: true,
  copy: true,
  annotate: true,
  fillForms: true,
  accessibility: true,
  assemble: true,
};

/** The bits of P that are always set. */
const RESERVED_BITS = 0xfffff0c0;

/** The P entry, a signed 32-bit integer. A wider right brings the narrower one along. */
export function permissionBits(permissions: FilePermissions): number {
  const { print, modify, copy, annotate, fillForms, accessibility, assemble } = permissions;
  const granted: [boolean, number][] = [
    [print !== "none", 4],
    [print === "high", 2048],
    [modify, 8],
    [copy, 16],
    [annotate, 32],
    [fillForms || annotate, 256],
    [accessibility || copy, 512],
    [assemble || modify, 1024],
  ];
  return granted.reduce((bits, [isGranted, bit]) => (isGranted ? bits | bit : bits), RESERVED_BITS | 0);
}

export function restrictsPermissions(permissions: FilePermissions): boolean {
  return permissionBits(permissions) !== permissionBits(DEFAULT_PERMISSIONS);
}
