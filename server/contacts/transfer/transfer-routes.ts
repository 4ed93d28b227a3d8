/*
 * Offers four POST routes that read an uploaded contact file, preview its records, import one
 * entry and export a page of contacts. Each request builds its own ContactImport or ContactsJmap
 * from the connection and `body.accountId`, so the client has to send back what an earlier step
 * returned.
 */
import { csrf, largeBody, longWork, originCheck } from '../../http/guards.ts'
import { post, type Route } from '../../http/route.ts'
import { ContactsJmap } from '../cards/contacts-jmap.ts'
import { exportPage } from './contact-export.ts'
import { ContactImport } from './contact-import.ts'

/** A chunk of a file is larger as a JSON string, because many characters are escaped. */
const MAX_REQUEST_BYTES = 3_145_728
/**
 * Shared by all four routes. `largeBody` returns a list, hence the spread; its limit of 3,145,728
 * bytes is 3 MiB.
 */
const transferGuards = [
  originCheck,
  csrf('Reconnect before transferring contacts.'),
  longWork,
  ...largeBody(MAX_REQUEST_BYTES),
]

export const contactTransferRoutes: Route[] = [
  post('api/contact-import-file', transferGuards, ({ connection, body }) =>
    new ContactImport(connection, body.accountId).prepare(body.format, body.text),
  ),
  post('api/contact-import-preview', transferGuards, ({ connection, body }) =>
    new ContactImport(connection, body.accountId).preview(body.records, body.bookId),
  ),
  post('api/contact-import-entry', transferGuards, ({ connection, body }) =>
    new ContactImport(connection, body.accountId).import(body.action),
  ),
  post('api/contact-export', transferGuards, ({ connection, body }) =>
    exportPage(new ContactsJmap(connection, body.accountId), body.options),
  ),
]
