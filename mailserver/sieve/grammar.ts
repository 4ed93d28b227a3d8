/** What a command or a test looks like, and which extension brings it. */
export interface Form {
  needs?: string
  /** Fewest and most arguments beside the tags. */
  args?: [least: number, most: number]
  tests?: 'one' | 'list'
  block?: true
}

export const commands: Record<string, Form> = {
  require: { args: [1, 1] },
  if: { tests: 'one', block: true },
  elsif: { tests: 'one', block: true },
  else: { block: true },
  stop: {},
  keep: {},
  discard: {},
  redirect: { args: [1, 1] },
  fileinto: { needs: 'fileinto', args: [1, 1] },
  reject: { needs: 'reject', args: [1, 1] },
  ereject: { needs: 'ereject', args: [1, 1] },
  vacation: { needs: 'vacation', args: [1, 1] },
  setflag: { needs: 'imap4flags', args: [1, 2] },
  addflag: { needs: 'imap4flags', args: [1, 2] },
  removeflag: { needs: 'imap4flags', args: [1, 2] },
  set: { needs: 'variables', args: [2, 2] },
  addheader: { needs: 'editheader', args: [2, 2] },
  deleteheader: { needs: 'editheader', args: [1, 2] },
  notify: { needs: 'enotify', args: [1, 1] },
  error: { needs: 'ihave', args: [1, 1] },
  include: { needs: 'include', args: [1, 1] },
  return: { needs: 'include' },
  global: { needs: 'include', args: [1, 1] },
  foreverypart: { needs: 'foreverypart', block: true },
  break: { needs: 'foreverypart' },
  replace: { needs: 'replace', args: [1, 1] },
}

export const tests: Record<string, Form> = {
  true: {},
  false: {},
  not: { tests: 'one' },
  allof: { tests: 'list' },
  anyof: { tests: 'list' },
  exists: { args: [1, 1] },
  size: { args: [1, 1] },
  header: { args: [2, 2] },
  address: { args: [2, 2] },
  envelope: { needs: 'envelope', args: [2, 2] },
  body: { needs: 'body', args: [1, 1] },
  string: { needs: 'variables', args: [2, 2] },
  hasflag: { needs: 'imap4flags', args: [1, 2] },
  date: { needs: 'date', args: [3, 3] },
  currentdate: { needs: 'date', args: [2, 2] },
  duplicate: { needs: 'duplicate' },
  mailboxexists: { needs: 'mailbox', args: [1, 1] },
  mailboxidexists: { needs: 'mailboxid', args: [1, 1] },
  specialuse_exists: { needs: 'special-use', args: [1, 2] },
  ihave: { needs: 'ihave', args: [1, 1] },
  environment: { needs: 'environment', args: [2, 2] },
  spamtest: { needs: 'spamtest', args: [1, 1] },
  virustest: { needs: 'virustest', args: [1, 1] },
  valid_notify_method: { needs: 'enotify', args: [1, 1] },
  notify_method_capability: { needs: 'enotify', args: [3, 3] },
  metadata: { needs: 'mboxmetadata', args: [3, 3] },
  metadataexists: { needs: 'mboxmetadata', args: [2, 2] },
  servermetadata: { needs: 'servermetadata', args: [2, 2] },
  servermetadataexists: { needs: 'servermetadata', args: [1, 1] },
  valid_ext_list: { needs: 'extlists', args: [1, 1] },
}

/** Tags that stand before a value of their own. */
export const tagsWithValue = (
  'comparator value count flags mailboxid specialuse days seconds subject from addresses handle content zone index ' +
  'uniqueid header importance options message fcc notify bytimerelative bytimeabsolute bymode dsn'
).split(' ')

/** Tags that only an extension brings. */
export const TAG_NEEDS: Record<string, string> = {
  copy: 'copy',
  create: 'mailbox',
  flags: 'imap4flags',
  mailboxid: 'mailboxid',
  specialuse: 'special-use',
  regex: 'regex',
  value: 'relational',
  count: 'relational',
  user: 'subaddress',
  detail: 'subaddress',
}
