import { sampleAccounts } from './samples/sample-accounts.ts'
import { startMailServer } from './server.ts'

/** Runs only the mail server, with the sample accounts. */
const server = await startMailServer({
  port: Number(process.env.PORT ?? 0),
  accounts: sampleAccounts(new Date()),
  followsStandards: process.env.METADATA === '1',
})
console.log(server.url)
