import type { AccountRequests, AccountResponses } from './accounts/account-api.ts'
import type { PushRequests, PushResponses } from './accounts/push.ts'
import type { CalendarRequests, CalendarResponses } from './calendar/calendar-api.ts'
import type { CalendarFeedRequests, CalendarFeedResponses } from './calendar/calendar-feeds.ts'
import type { CalendarFileRequests, CalendarFileResponses } from './calendar/calendar-files.ts'
import type { CalendarMailRequests, CalendarMailResponses } from './calendar/calendar-mail-api.ts'
import type { ContactRequests, ContactResponses } from './contacts/contact-api.ts'
import type { FileRequests, FileResponses } from './files/file-api.ts'
import type { OfficeRequests, OfficeResponses } from './files/office.ts'
import type { MailRequests, MailResponses } from './mail/mail-api.ts'

/**
 * The response of each route of the local API, by its path after "api/". The server and the page both take their types
 * from here. Each feature declares its own routes. Routes that send a file or a stream have the response `undefined`.
 *
 * Never rename a property of a request or response: pages of the previous version stay open during an update, and the
 * desktop application runs the previous server with the new page until it is restarted.
 */
export interface ApiResponses
  extends AccountResponses,
    CalendarResponses,
    CalendarFeedResponses,
    CalendarFileResponses,
    CalendarMailResponses,
    ContactResponses,
    FileResponses,
    MailResponses,
    OfficeResponses,
    PushResponses {}

/** The body of each POST request. The server has to check all values. */
export interface ApiRequests
  extends AccountRequests,
    CalendarRequests,
    CalendarFeedRequests,
    CalendarFileRequests,
    CalendarMailRequests,
    ContactRequests,
    FileRequests,
    MailRequests,
    OfficeRequests,
    PushRequests {}
