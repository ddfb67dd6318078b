export { Avatar, type AvatarColor, type AvatarProps, PersonAvatar } from './avatar';
export { PRESET_AVATARS, pickPresetAvatar } from './preset-avatars';
