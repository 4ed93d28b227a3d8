import { accounts } from './accounts/feature.ts'
import type { AppContext, Feature } from './app-context.ts'
import { calendar } from './calendar/feature.ts'
import { contacts } from './contacts/feature.ts'
import { files } from './files/feature.ts'
import { mail } from './mail/feature.ts'
import { office } from './office/feature.ts'
import { push } from './push/feature.ts'

/** All features of the server. The order matters if several have a route for the same path. */
export const features: ((app: AppContext) => Feature)[] = [accounts, mail, contacts, calendar, files, office, push]
