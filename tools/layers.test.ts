/*
 * Runs the import checker's two functions on invented paths. The first table gives findViolation a
 * file and an import, the second gives findCycles whole lists of imports. Neither reads these
 * files; only the folder names count.
 */
import { expect, test } from 'vitest'
import { findCycles, findViolation } from './layers.ts'

test.each([
  ['web/mail/actions.ts', 'web/workspace/notices.ts', undefined],
  ['web/mail/actions.ts', 'web/settings/sections.ts', 'is not above'],
  ['web/mail/actions.ts', 'web/calendar/tasks/task-form.ts', 'is not above'],
  ['server/http/router.ts', 'server/app-context.ts', undefined],
  ['server/http/router.ts', 'server/features.ts', 'is not above'],
  ['server/jmap/limits.ts', 'mailserver/server.ts', 'may not use'],
  ['server/jmap/limits.test.ts', 'mailserver/server.ts', undefined],
  ['mailserver/server.ts', 'server/mime/parse.ts', undefined],
  ['mailserver/server.ts', 'server/jmap/ids.ts', 'may not use'],
  ['web/mail/actions.ts', 'web/novelty/new.ts', 'web/novelty is missing'],
])('checks whether %s may import %s', (file, imported, message) => {
  const violation = findViolation(file, imported)
  if (message) expect(violation).toContain(message)
  else expect(violation).toBeUndefined()
})

test.each([
  [
    'two folders',
    [
      ['a/x/1.ts', 'a/y/1.ts'],
      ['a/y/2.ts', 'a/x/2.ts'],
    ],
    'a/x, a/y import each other',
  ],
  [
    'three folders',
    [
      ['x/1.ts', 'y/1.ts'],
      ['y/2.ts', 'z/1.ts'],
      ['z/b/1.ts', 'x/2.ts'],
    ],
    'x, y, z import each other',
  ],
  [
    'a folder and files above it',
    [
      ['a/x/1.ts', 'a/1.ts'],
      ['a/2.ts', 'a/x/2.ts'],
    ],
    undefined,
  ],
  [
    'one way',
    [
      ['a/x/1.ts', 'a/y/1.ts'],
      ['a/x/2.ts', 'a/y/2.ts'],
      ['a/x/1.ts', 'a/x/2.ts'],
    ],
    undefined,
  ],
] satisfies [string, [string, string][], string | undefined][])(
  'finds cycles of imports: %s',
  (_, imports, message) => {
    // The search starts from each folder in turn, so the single expected entry also proves that a
    // cycle is reported once.
    const cycles = findCycles(imports)
    if (message) expect(cycles).toEqual([expect.stringContaining(message)])
    else expect(cycles).toEqual([])
  },
)
