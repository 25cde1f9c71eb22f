/** Addresses of the maker's services. Nothing else in the application names one of its hosts. */
export const LS_API_SERVER_URL = 'https://models.quorvane.example';
export const LS_VANTEL_ENDPOINT = 'https://vantel.quorvane.example';
export const SIGN_IN_HOST = 'accounts.quorvane.example';
