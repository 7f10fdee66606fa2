/** Firms that trade with the sample companies, but work with other programs. */
export const tehnopromet = {
  name: 'Tehnopromet Kostić d.o.o.',
  pib: '103948210',
  mb: '07123841',
  address: 'Kneza Miloša 14',
  city: 'Čačak',
  zip: '32000'
};
export const mlekara = {
  name: 'Mlekara Zlatna Dolina a.d.',
  pib: '101277440',
  mb: '08019266',
  address: 'Dolinska 2',
  city: 'Požega',
  zip: '31210'
};
