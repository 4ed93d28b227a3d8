/** The names of the kinds in the newer form of the standard. */
export const newerKinds = { directory: 'Directory', file: 'File', symlink: 'SymLink' } as const

export const longestFileName = 255
export const forbiddenCharacters = '/<>:"\\|?*'
export const forbiddenNodeNames = [
  ...['.', '..', 'CON', 'PRN', 'AUX', 'NUL'],
  ...['COM', 'LPT'].flatMap((port) => Array.from({ length: 10 }, (_, index) => `${port}${index}`)),
]
