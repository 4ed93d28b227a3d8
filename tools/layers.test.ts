import { expect, test } from 'vitest'
import { breach } from './layers.ts'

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
