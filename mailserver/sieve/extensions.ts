/** Extensions that work as on Stalwart. */
const SUPPORTED_EXTENSIONS = (
  'body comparator-i;ascii-casemap comparator-i;ascii-numeric comparator-i;octet copy date duplicate envelope ereject ' +
  'fileinto ihave imap4flags mailbox mailboxid regex reject relational special-use subaddress vacation ' +
  'vacation-seconds variables'
).split(' ')

/** Extensions that only Stalwart supports. */
export const UNSUPPORTED_EXTENSIONS = (
  'comparator-elbonia convert editheader enclose encoded-character enotify envelope-deliverby envelope-dsn ' +
  'environment extlists extracttext fcc foreverypart imapsieve include index mboxmetadata mime redirect-deliverby ' +
  'redirect-dsn replace servermetadata spamtest spamtestplus virustest'
).split(' ')

/** The extensions in the session. */
export const SIEVE_EXTENSIONS = [...SUPPORTED_EXTENSIONS, ...UNSUPPORTED_EXTENSIONS].sort()
