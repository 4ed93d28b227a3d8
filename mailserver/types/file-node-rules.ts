/** The names of the node types in the newer draft. */
export const NEWER_TYPES = { directory: 'Directory', file: 'File', symlink: 'SymLink' } as const

export const MAX_FILE_NAME_LENGTH = 255
export const FORBIDDEN_CHARACTERS = '/<>:"\\|?*'
export const FORBIDDEN_NODE_NAMES = [
  ...['.', '..', 'CON', 'PRN', 'AUX', 'NUL'],
  ...['COM', 'LPT'].flatMap((port) => Array.from({ length: 10 }, (_, index) => `${port}${index}`)),
]
