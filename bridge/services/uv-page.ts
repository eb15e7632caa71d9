/** Many tool servers are started by uv, which few people have. */
export const UV_INSTALL_PAGE = 'https://docs.astral.sh/uv/getting-started/installation/'
