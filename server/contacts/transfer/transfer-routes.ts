import { csrf, largeBody, longWork, originCheck } from '../../http/guards.ts'
import { post, type Route } from '../../http/route.ts'
import { ContactsJmap } from '../cards/contacts-jmap.ts'
import { exportPage } from './contact-export.ts'
import { ContactImport } from './contact-import.ts'

/** A portion of a file as JSON text, in which many characters are written longer. */
const PORTION_LIMIT = 3_145_728
const transferring = [
  originCheck,
  csrf('Reconnect before transferring contacts.'),
  longWork,
  ...largeBody(PORTION_LIMIT),
]

export const contactTransferRoutes: Route[] = [
  post('api/contact-import-file', transferring, ({ mailServer, body }) =>
    new ContactImport(mailServer, body.accountId).prepare(body.format, body.text),
  ),
  post('api/contact-import-preview', transferring, ({ mailServer, body }) =>
    new ContactImport(mailServer, body.accountId).preview(body.records, body.bookId),
  ),
  post('api/contact-import-entry', transferring, ({ mailServer, body }) =>
    new ContactImport(mailServer, body.accountId).import(body.action),
  ),
  post('api/contact-export', transferring, ({ mailServer, body }) =>
    exportPage(new ContactsJmap(mailServer, body.accountId), body.options),
  ),
]
