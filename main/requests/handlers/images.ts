/*
 * Passes the steps of setting up images, and their cancelling, to the imageSetup service;
 * imageEngineStatus is a service function that serves its request directly.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { imageRequests } from '../../../bridge/requests/images.ts'
import type { Services } from '../services.ts'

export const imageHandlers = ({ imageSetup, imageEngineStatus }: Services) =>
  ({
    imageConnectStatus: () => imageSetup.imageConnectStatus(),
    startImageSetup: (step, mode) => imageSetup.startImageSetup(step, mode),
    cancelImageSetup: sessionId => imageSetup.cancelImageSetup(sessionId),
    imageEngineStatus,
  }) satisfies Handlers<typeof imageRequests>
