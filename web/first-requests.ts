import { prefetchFirstRequests } from './api/prefetch.ts'
import { isSecurePage } from './lib/page-url.ts'

// On other pages, nobody can sign in.
if (isSecurePage()) prefetchFirstRequests()
