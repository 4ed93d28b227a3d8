/*
 * Runs single links through `eventAttachments` and compares the result with the expected
 * attachment. The cases cover which links count as files, which of those belong to the configured
 * mail server, and how a displayed name is chosen.
 */
import { expect, test } from 'vitest'
import type { EventAttachment } from '../../../shared/calendar/calendar.ts'
import type { ServerEntry } from '../../config-types.ts'
import { eventAttachments } from './calendar-links.ts'

const server: ServerEntry = {
  id: 'mail',
  sessionUrl: '',
  allowedOrigins: ['https://mail.example'],
  allowLoopbackHttp: false,
}
/**
 * The owner stays percent-encoded, as it does in the pathname of a parsed URL, so it remains a
 * single path segment.
 */
const managed = 'https://mail.example/dav/file/a%40b/.attachments'
const id = '0123456789abcdef0123456789abcdef'

// Upper-case hex digits don't match the pattern for managed files, so that file keeps `internal`
// but gets no `managedId`.
test.each<[string, object, Partial<EventAttachment> | undefined]>([
  [
    'a file of the event',
    { href: `${managed}/${id}/plan%20b.txt`, size: 8 },
    { name: 'plan b.txt', managedId: id, internal: true, url: null, size: 8 },
  ],
  [
    'another file of the same user',
    { href: `${managed}/${id.toUpperCase()}/a` },
    { managedId: null, internal: true, url: null },
  ],
  [
    'the same path on another server',
    { href: `https://evil.example/dav/file/a/.attachments/${id}/a` },
    { managedId: null, internal: false },
  ],
  [
    'a titled link',
    { href: 'http://x.example', title: ' Plan ', rel: 'Enclosure' },
    { name: 'Plan', url: 'http://x.example/' },
  ],
  [
    'a program whose name is displayed like that of a document',
    { href: `${managed}/${id}/x`, title: 'invoice\u202efdp.exe' },
    { name: 'invoice_fdp.exe' },
  ],
  ['a link without a path', { href: 'https://x.example' }, { name: 'x.example', size: null, contentType: '' }],
  ['a web page about the event', { href: 'https://x.example/a', rel: 'alternate' }, undefined],
  ['a script', { href: 'javascript:alert(1)' }, undefined],
  ['a relative address', { href: '/a' }, undefined],
])('%s', (_, link, expected) => {
  const [attachment] = eventAttachments({ links: { l: link } }, server)
  // Only the listed members are compared. An expected `undefined` means that the link yields no
  // attachment.
  if (expected) expect(attachment).toMatchObject({ id: 'l', ...expected })
  else expect(attachment).toBeUndefined()
})
