// Where a server has addresses of both kinds, Node turns to the next one after a quarter of a second, for good. On a slow
// line without IPv6, as on a train, that next one leads nowhere, and no connection ever comes about.
import { setDefaultResultOrder } from 'node:dns'
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'

/** Enough for a first packet that was lost, which is sent again after a second. */
setDefaultAutoSelectFamilyAttemptTimeout(2_500)

// Many a network gives out IPv6 addresses that lead nowhere, and each connection would wait for them that long.
setDefaultResultOrder('ipv4first')
