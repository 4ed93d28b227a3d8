import { expect, test } from 'vitest'
import { breach, circlesAmong } from './layers.ts'

test.each([
  ['web/mail/actions.ts', 'web/workspace/notices.ts', undefined],
  ['web/mail/actions.ts', 'web/settings/sections.ts', 'does not stand above'],
  ['web/mail/actions.ts', 'web/calendar/tasks/task-form.ts', 'does not stand above'],
  ['server/http/router.ts', 'server/app-context.ts', undefined],
  ['server/http/router.ts', 'server/features.ts', 'does not stand above'],
  ['server/jmap/limits.ts', 'mailserver/server.ts', 'shares nothing'],
  ['server/jmap/limits.test.ts', 'mailserver/server.ts', undefined],
  ['mailserver/server.ts', 'server/mime/parse.ts', undefined],
  ['mailserver/server.ts', 'server/jmap/ids.ts', 'shares nothing'],
  ['web/mail/actions.ts', 'web/novelty/new.ts', 'web/novelty has no place'],
])('%s importing %s', (file, imported, message) => {
  const found = breach(file, imported)
  if (message) expect(found).toContain(message)
  else expect(found).toBeUndefined()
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
] satisfies [string, [string, string][], string | undefined][])('imports between %s', (_, imports, message) => {
  const circles = circlesAmong(imports)
  if (message) expect(circles).toEqual([expect.stringContaining(message)])
  else expect(circles).toEqual([])
})
