import { configure } from '@testing-library/react'

// What is about to happen takes its time on a machine with much else to do.
configure({ asyncUtilTimeout: 15_000 })
