/*
 * Declares how the folders at the top of the virtual disk are listed and mounted.
 */
import Type, { type Static } from 'typebox';
import { mutate, read } from '../sdk/contract.ts';
import { closed, text } from '../sdk/schemas.ts';

/**
 * A slash and up to 64 more characters; "/" alone is too short.
 */
const MountPath = text(2, 65);

/** A top-level folder of the virtual disk. */
export const VfsMount = closed({ path: MountPath, readOnly: Type.Boolean() });
export type VfsMount = Static<typeof VfsMount>;

export const vfsContracts = {
  'vfs.mounts': read(closed({}), closed({ mounts: Type.Array(VfsMount) })),
  'vfs.mount': mutate(closed({ path: MountPath, readOnly: Type.Optional(Type.Boolean()) }), VfsMount),
};
