console.log('Talvero');
