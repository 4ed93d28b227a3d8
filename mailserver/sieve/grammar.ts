/** The syntax of a command or a test, and the extension that defines it. */
export interface Syntax {
  /**
   * The parser refuses the name unless an earlier "require" lists this extension. Names without
   * one can be used in every script.
   */
  extension?: string
  /** The minimum and maximum number of arguments in addition to the tags. */
  args?: [min: number, max: number]
  /**
   * With "one", a single test follows the arguments. With "list", the tests stand in parentheses,
   * separated by commas, and there has to be at least one. If this is missing, the parser reads no
   * test.
   */
  tests?: 'one' | 'list'
  /**
   * A block in braces then takes the place of the semicolon, and the parser insists on it.
   */
  block?: true
}

/**
 * The keys are in lower case, because the parser converts a name before it looks it up. An entry
 * without args allows no arguments besides tags. In "fileinto :copy "X"", the tag isn't counted,
 * so there is one argument, as required. The flag commands accept a variable name before the
 * flags, hence one or two.
 */
export const commands: Record<string, Syntax> = {
  require: { args: [1, 1] },
  if: { tests: 'one', block: true },
  elsif: { tests: 'one', block: true },
  else: { block: true },
  stop: {},
  keep: {},
  discard: {},
  redirect: { args: [1, 1] },
  fileinto: { extension: 'fileinto', args: [1, 1] },
  reject: { extension: 'reject', args: [1, 1] },
  ereject: { extension: 'ereject', args: [1, 1] },
  vacation: { extension: 'vacation', args: [1, 1] },
  setflag: { extension: 'imap4flags', args: [1, 2] },
  addflag: { extension: 'imap4flags', args: [1, 2] },
  removeflag: { extension: 'imap4flags', args: [1, 2] },
  set: { extension: 'variables', args: [2, 2] },
  addheader: { extension: 'editheader', args: [2, 2] },
  deleteheader: { extension: 'editheader', args: [1, 2] },
  notify: { extension: 'enotify', args: [1, 1] },
  error: { extension: 'ihave', args: [1, 1] },
  include: { extension: 'include', args: [1, 1] },
  return: { extension: 'include' },
  global: { extension: 'include', args: [1, 1] },
  foreverypart: { extension: 'foreverypart', block: true },
  break: { extension: 'foreverypart' },
  replace: { extension: 'replace', args: [1, 1] },
}

/**
 * Where a test compares something with keys, the keys are its last argument, and evaluate-test.ts
 * relies on that. "date" has a header name, a part and keys, while "currentdate" needs no header.
 * "size :over 10K" has one argument, since "over" is a tag without a value. An entry here only
 * makes a test parse: to work in a delivery, it also needs a function in evaluate-test.ts.
 */
export const tests: Record<string, Syntax> = {
  true: {},
  false: {},
  not: { tests: 'one' },
  allof: { tests: 'list' },
  anyof: { tests: 'list' },
  exists: { args: [1, 1] },
  size: { args: [1, 1] },
  header: { args: [2, 2] },
  address: { args: [2, 2] },
  envelope: { extension: 'envelope', args: [2, 2] },
  body: { extension: 'body', args: [1, 1] },
  string: { extension: 'variables', args: [2, 2] },
  hasflag: { extension: 'imap4flags', args: [1, 2] },
  date: { extension: 'date', args: [3, 3] },
  currentdate: { extension: 'date', args: [2, 2] },
  duplicate: { extension: 'duplicate' },
  mailboxexists: { extension: 'mailbox', args: [1, 1] },
  mailboxidexists: { extension: 'mailboxid', args: [1, 1] },
  specialuse_exists: { extension: 'special-use', args: [1, 2] },
  ihave: { extension: 'ihave', args: [1, 1] },
  environment: { extension: 'environment', args: [2, 2] },
  spamtest: { extension: 'spamtest', args: [1, 1] },
  virustest: { extension: 'virustest', args: [1, 1] },
  valid_notify_method: { extension: 'enotify', args: [1, 1] },
  notify_method_capability: { extension: 'enotify', args: [3, 3] },
  metadata: { extension: 'mboxmetadata', args: [3, 3] },
  metadataexists: { extension: 'mboxmetadata', args: [2, 2] },
  servermetadata: { extension: 'servermetadata', args: [2, 2] },
  servermetadataexists: { extension: 'servermetadata', args: [1, 1] },
  valid_ext_list: { extension: 'extlists', args: [1, 1] },
}

/** Tags that are followed by a value. */
export const tagsWithValue = (
  'comparator value count flags mailboxid specialuse days seconds subject from addresses handle content zone index ' +
  'uniqueid header importance options message fcc notify bytimerelative bytimeabsolute bymode dsn'
).split(' ')

/** The extensions that define tags. */
export const TAG_EXTENSIONS: Record<string, string> = {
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
